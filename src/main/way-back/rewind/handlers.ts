/*
 * Connects the window's five rewind messages to the calls of one `Rewind`. It names "window" as
 * the caller each time, because a plan is found again only under the caller key it was stored
 * with.
 */
import type { PageMessages } from "@riziro/desktop";
import type { Rewind } from "./index";

export function registerRewindHandlers(messages: PageMessages, rewind: Rewind): void {
  messages.handle("agent:rewind-prepare", (_, request) => rewind.prepare(request, "window"));
  messages.handle("agent:rewind-refine", (_, request) => rewind.refine(request, "window"));
  messages.handle("agent:rewind-execute", (_, request) => rewind.execute(request, "window"));
  messages.handle("agent:rewind-undo", (_, request) => rewind.undo(request, "window"));
  messages.handle("agent:rewind-recoveries", (_, sessionId) => rewind.listRecoveries(sessionId, "window"));
}
