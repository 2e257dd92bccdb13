import { createInspection } from "../previews/inspection";
import type { Areas } from "./areas";

/** Agents look at what they have made. */
export function wireInspection({ desktop, quit, services, files, runs }: Areas): void {
  const inspection = createInspection({
    desktop,
    files,
    grants: files.previews.grants,
    extractText: services.documents.extractText,
    emit: runs.emitEvent,
  });
  inspection.registerHandlers(desktop.messages);
  runs.addTools({ name: "agent-preview", group: "preview", toolsFor: inspection.toolsFor });
  quit.remoteCleanup.push({ label: "agentPreviews", run: inspection.close });
}
