/*
 * Gives agents tools to inspect previews of their files, the same tools for runs on a Core and for
 * runs here, and closes the previews at quit.
 */
import { createInspection } from "../viewing/previews/inspection";
import type { Areas } from "./areas";

/** Agents look at what they have made. */
export function wireInspection({ core, desktop, quit, services, files, runs }: Areas): void {
  const inspection = createInspection({
    desktop,
    files,
    grants: files.previews.grants,
    extractText: services.documents.extractText,
    // Events follow the session to whichever side is running it.
    emit: (sessionId, event) => (core.runs(sessionId) ? core : runs).emitEvent(sessionId, event),
  });
  inspection.registerHandlers(desktop.messages);
  core.lendTools(inspection.toolsFor);
  runs.addTools({ name: "agent-preview", group: "preview", toolsFor: inspection.toolsFor });
  quit.remoteCleanup.push({ label: "agentPreviews", run: inspection.close });
}
