/*
 * Turns changes to sessions into messages for the windows. News of one session goes out on a
 * single stream channel under its id, as an upsert, a delete or deletion news. A change to many
 * sends only a bare signal on another channel.
 */
import type { PageMessages } from "@riziro/desktop";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "./interface";

export type Announcements = ReturnType<typeof createAnnouncements>;
type DeletionNews = Omit<Extract<AgentStreamPayload, { kind: "session_deletion" }>, "kind" | "revision">;

/** What every window is told about sessions, whichever of them it shows. */
export function createAnnouncements(windows: Pick<PageMessages, "sendToAll">) {
  // One counter serves the deletion news of all sessions. It is raised before each send, so the
  // first carries 1 and the next 2, whichever session they concern.
  let revision = 0;
  const tell = (sessionId: string, payload: AgentStreamPayload) =>
    windows.sendToAll("agent:stream:event", { sessionId, payload });
  return {
    session: (record: StoredAgentSession) =>
      tell(record.id, {
        kind: "session_projection",
        operation: "upsert",
        session: normalizeAgentSessionRecord(record),
      }),
    /** The windows read both lists anew. */
    manyChanged: () => windows.sendToAll("agent-workspaces:changed"),
    gone: (sessionId: string) => tell(sessionId, { kind: "session_projection", operation: "delete", sessionId }),
    deletion: (news: DeletionNews) => tell(news.sessionId, { kind: "session_deletion", revision: ++revision, ...news }),
  };
}
