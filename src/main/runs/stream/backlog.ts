/** What a turn has told so far, for a window that reloads or takes the session over. */
import type { AgentStreamPayload } from "@riziro/shared/messages";

export interface Backlogs {
  /** Replaces what an earlier turn left. Only who opened a backlog can close it. */
  open(sessionId: string): { close(): void };
  append(sessionId: string, payload: AgentStreamPayload): void;
  sessionIds(): string[];
  /** A closed backlog is given out once. */
  take(sessionId: string): AgentStreamPayload[];
  forget(sessionId: string): void;
}

interface Backlog {
  payloads: Map<string | symbol, AgentStreamPayload>;
  /** Set once it is closed. */
  expiry?: NodeJS.Timeout;
}

/** Long enough for a window that was reloading while the turn ended. Who comes later reads the session's log. */
const KEPT_AFTER_END_MS = 30_000;

export function createBacklogs(): Backlogs {
  const backlogs = new Map<string, Backlog>();

  function forget(sessionId: string): void {
    clearTimeout(backlogs.get(sessionId)?.expiry);
    backlogs.delete(sessionId);
  }

  return {
    open(sessionId) {
      forget(sessionId);
      const backlog: Backlog = { payloads: new Map() };
      backlogs.set(sessionId, backlog);
      return {
        close() {
          if (backlogs.get(sessionId) !== backlog) return;
          backlog.expiry ??= setTimeout(forget, KEPT_AFTER_END_MS, sessionId).unref();
        },
      };
    },
    append(sessionId, payload) {
      const backlog = backlogs.get(sessionId);
      if (backlog && !backlog.expiry) backlog.payloads.set(subjectOf(payload) ?? Symbol(), payload);
    },
    sessionIds: () => [...backlogs.keys()],
    take(sessionId) {
      const backlog = backlogs.get(sessionId);
      if (backlog?.expiry) forget(sessionId);
      return [...(backlog?.payloads.values() ?? [])];
    },
    forget,
  };
}

/** Of payloads about the same subject only the newest is kept, in the place of the first. */
function subjectOf(payload: AgentStreamPayload): string | undefined {
  if (payload.kind === "sdk_message") {
    const { message } = payload;
    return message.type === "tool_progress" ? `progress:${message.tool_use_id}` : `message:${message.uuid}`;
  }
  return payload.kind === "riziro_event" && payload.event.type === "session_persistence" ? "persistence" : undefined;
}
