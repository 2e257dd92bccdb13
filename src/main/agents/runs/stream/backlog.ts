/** What a turn has told so far, for a window that reloads or takes the session over. */
import type { AgentStreamPayload } from "@riziro/shared/messages";

interface Backlogs {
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
  /** The ids of its messages, oldest first. */
  subjects: Set<string>;
  /** Set once it is closed. */
  expiry?: NodeJS.Timeout;
}

/** Long enough for a window that was reloading while the turn ended. Who comes later reads the session's log. */
const KEPT_AFTER_END_MS = 30_000;

/** The log has the older ones, and a window that comes in reads it anyway. */
const MOST_MESSAGES = 300;

/** `isHeard` tells whether a window follows the session. */
export function createBacklogs(isHeard: (sessionId: string) => boolean): Backlogs {
  const backlogs = new Map<string, Backlog>();

  function forget(sessionId: string): void {
    clearTimeout(backlogs.get(sessionId)?.expiry);
    backlogs.delete(sessionId);
  }

  return {
    open(sessionId) {
      forget(sessionId);
      const backlog: Backlog = { payloads: new Map(), subjects: new Set() };
      backlogs.set(sessionId, backlog);
      return {
        close() {
          if (backlogs.get(sessionId) !== backlog) return;
          const expire = isHeard(sessionId) ? () => forget(sessionId) : () => keepEnd(backlog);
          backlog.expiry ??= setTimeout(expire, KEPT_AFTER_END_MS).unref();
        },
      };
    },
    append(sessionId, payload) {
      const backlog = backlogs.get(sessionId);
      if (!backlog || backlog.expiry || isForNow(payload)) return;
      const { payloads, subjects } = backlog;
      const subject = subjectOf(payload);
      payloads.set(subject ?? Symbol(), payload);
      if (payload.kind !== "sdk_message" || subjects.add(subject!).size <= MOST_MESSAGES) return;
      const [oldest] = subjects;
      subjects.delete(oldest!);
      payloads.delete(oldest!);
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

/** Keeps only the end of a turn, for a window that works with another Core meanwhile and waits for that end. */
function keepEnd({ payloads }: Backlog): void {
  for (const [subject, payload] of payloads) {
    const isEnd =
      payload.kind === "run_complete" || (payload.kind === "riziro_event" && payload.event.type === "run_idle");
    if (!isEnd) payloads.delete(subject);
  }
}

/** What an agent has asked of the page once: a page that has been reloaded must not open a preview again. */
const isForNow = (payload: AgentStreamPayload) =>
  payload.kind === "riziro_event" && /^preview_/.test(payload.event.type);

/** Of payloads about the same subject only the newest is kept, in the place of the first. */
function subjectOf(payload: AgentStreamPayload): string | undefined {
  if (payload.kind === "sdk_message") {
    const { message } = payload;
    return message.type === "tool_progress" ? `progress:${message.tool_use_id}` : `message:${message.uuid}`;
  }
  if (payload.kind !== "riziro_event") return undefined;
  const { event } = payload;
  if (event.type === "command_output") return `output:${event.toolUseId}`;
  return /^session_persistence$|^task_graph_changed$/.test(event.type) ? event.type : undefined;
}
