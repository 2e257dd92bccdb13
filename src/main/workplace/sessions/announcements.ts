/*
 * Spreads news about sessions to all windows and to followers inside the process. News of a single
 * session goes through one function, which sends to the windows first and then calls the followers
 * in turn, before the caller goes on. News of many changes goes to the windows alone, so followers
 * do not hear of it.
 */
import type { PageMessages } from "@riziro/desktop";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "./interface";

export type Announcements = ReturnType<typeof createAnnouncements>;
type SessionNewsListener = (sessionId: string, payload: AgentStreamPayload) => void;
type DeletionNews = Omit<Extract<AgentStreamPayload, { kind: "session_deletion" }>, "kind" | "revision">;

/** What every window is told about sessions, whichever of them it shows. */
export function createAnnouncements(windows: Pick<PageMessages, "sendToAll">) {
  // Shared by the deletions of all sessions and raised before use: the first carries 1, the next
  // 2, whichever session they concern.
  let revision = 0;
  const followers = new Set<SessionNewsListener>();
  function tell(sessionId: string, payload: AgentStreamPayload): void {
    windows.sendToAll("agent:stream:event", { sessionId, payload });
    for (const follower of followers) follower(sessionId, payload);
  }
  return {
    /** For those who show sessions and are no window. */
    follow(listener: SessionNewsListener): () => void {
      followers.add(listener);
      // Followers are a set, so a listener added twice is called once, and one removal ends both.
      return () => void followers.delete(listener);
    },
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
