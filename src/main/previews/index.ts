/*
 * Joins the grants for local files with the scheme that serves them and the handlers that hand out
 * their addresses. All of them share one set of grants, so an address granted by a handler is
 * known where `riziro-file` is answered.
 */
import type { DesktopRuntime, PageMessages } from "@riziro/desktop";
import type { Files } from "../files";
import { createFileGrants } from "./grants";
import { registerPreviewHandlers } from "./handlers";
import { registerPreviewWindows, type PreviewWindowsPorts } from "./windows";

export interface PreviewsPorts extends PreviewWindowsPorts {
  desktop: Pick<DesktopRuntime, "schemes">;
  files: Pick<Files, "locate" | "safetyCheck">;
}

/** Local files as pages can show them. */
export function createPreviews(ports: PreviewsPorts) {
  const { desktop, files } = ports;
  const grants = createFileGrants({ schemes: desktop.schemes, safetyCheck: files.safetyCheck });
  return {
    grants,
    // Kept apart from creation, so `grants` can be used before any page message is handled.
    registerHandlers(messages: PageMessages): void {
      desktop.schemes.serve("riziro-file", grants.answer);
      registerPreviewHandlers(messages, ports, grants);
      registerPreviewWindows(messages, ports);
    },
  };
}
