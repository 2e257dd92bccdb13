import { createInspection } from "../previews/inspection";
import type { Runs } from "../runs";
import type { Base } from "./base";
import type { FilesArea } from "./files";
import type { Services } from "./services";

export type InspectionArea = ReturnType<typeof wireInspection>;

interface AreasBelow {
  services: Services;
  files: FilesArea;
  runs(): Runs;
}

/** Agents look at what they have made. */
export function wireInspection({ desktop }: Base, { services, files, runs }: AreasBelow) {
  const inspection = createInspection({
    desktop,
    files,
    grants: files.previews.grants,
    extractText: services.documents.extractText,
    emit: (sessionId, event) => runs().emitEvent(sessionId, event),
  });
  inspection.registerHandlers(desktop.messages);
  return inspection;
}
