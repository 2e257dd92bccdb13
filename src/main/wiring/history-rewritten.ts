import type { Base } from "./base";

/** Not through the run's stream: a session at rest is bound to no window. */
export const tellHistoryRewritten = ({ desktop }: Base, sessionId: string): void =>
  desktop.messages.sendToAll("agent:stream:event", {
    sessionId,
    payload: { kind: "riziro_event", event: { type: "history_rewritten" } },
  });
