import type { ContextUsageReading, PersonRequest, SDKMessage } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { atom, type Atom, type PrimitiveAtom } from "jotai";
import { stableMessageId, type AgentHistory } from "./message-lists";
import { agentSessionsByIdAtom } from "./session-list";
import { idleStream, type AgentStreamingState } from "./stream-state";

/**
 * "blocked": it waits for the person; "completed": its last run has ended and nobody has looked; "failed": the same, and
 * the run broke off.
 */
export type SessionStatus = "idle" | "running" | "blocked" | "completed" | "failed";

/** Of a session at rest. */
export function restingStatusOf(
  session: Pick<AgentSessionRecord, "completedButUnconfirmed" | "lastInterruptReason" | "stoppedByUser"> | undefined,
): SessionStatus {
  if (!session?.completedButUnconfirmed) return "idle";
  return session.lastInterruptReason && !session.stoppedByUser ? "failed" : "completed";
}

/** What a window holds of one agent session. Each has atoms of its own, so that one never redraws another. */
interface AgentSessionState {
  /** Undefined when there is no such session. */
  readonly record: Atom<AgentSessionRecord | undefined>;
  readonly stream: PrimitiveAtom<AgentStreamingState>;
  /** The host would refuse a new turn. It stays true a moment longer than the run is shown as running. */
  readonly isBusy: Atom<boolean>;
  /** The host says that a run is going on, be it one that another window follows. */
  readonly isActive: PrimitiveAtom<boolean>;
  readonly status: Atom<SessionStatus>;
  /** What its run waits for the person to answer, the oldest first. */
  readonly requests: PrimitiveAtom<readonly PersonRequest[]>;
  /** Another window follows the run, and it waits for the person there. */
  readonly waitsElsewhere: PrimitiveAtom<boolean>;
  /** What the run has said of plan mode; null when it has said nothing, and the session's own mode holds. */
  readonly planMode: PrimitiveAtom<boolean | null>;
  /** What went wrong in the last run. It may stand among the messages as well. */
  readonly streamError: PrimitiveAtom<string | null>;

  /** Null before the first reply, and after a compaction that named no figure. */
  readonly contextUsage: PrimitiveAtom<ContextUsageReading | null>;

  /** Null until it has been read. Changes when a run has ended or earlier turns were asked for, never while it streams. */
  readonly history: PrimitiveAtom<AgentHistory | null>;
  readonly historyError: PrimitiveAtom<string | null>;
  /** Rises when the history has been read anew because its past has changed. */
  readonly historyEpoch: PrimitiveAtom<number>;
  /** What was sent from here and what has streamed, until it has been read back. */
  readonly arrived: PrimitiveAtom<readonly SDKMessage[]>;
  /**
   * Those of the arrived messages that the history lacks. They follow it. Only a message that has changed is a new
   * object.
   */
  readonly liveMessages: Atom<readonly SDKMessage[]>;
  /** History and live messages. */
  readonly messages: Atom<readonly SDKMessage[]>;
}

export const noRequests: readonly PersonRequest[] = [];
export const noMessages: readonly SDKMessage[] = [];

export const agentStates = new Map<string, AgentSessionState>();

/** A session's atoms stay the same for as long as the page lives. */
export function agentStateOf(sessionId: string): AgentSessionState {
  let state = agentStates.get(sessionId);
  if (!state) agentStates.set(sessionId, (state = createState(sessionId)));
  return state;
}

/** The sessions that have had a run since the page began. */
export const followedSessionIdsAtom = atom<readonly string[]>([]);

/**
 * The sessions that run or wait now. The map changes when one of them begins or ceases to, and not with what they say.
 */
export const workingSessionsAtom = atom((get) => {
  const statuses = get(followedSessionIdsAtom).map((id) => [id, get(agentStateOf(id).status)] as const);
  return new Map<string, SessionStatus>(statuses.filter(([, status]) => status === "running" || status === "blocked"));
});

function createState(sessionId: string): AgentSessionState {
  const record = atom((get) => get(agentSessionsByIdAtom).get(sessionId));
  const stream = atom(idleStream);
  const isActive = atom(false);
  const isBusy = atom((get) => get(stream).running || get(isActive));
  const requests = atom(noRequests);
  const waitsElsewhere = atom(false);
  const history = atom<AgentHistory | null>(null);
  const arrived = atom(noMessages);
  const storedIds = atom((get) => new Set(get(history)?.messages.map(stableMessageId)));
  const liveMessages = atom((get) => {
    const held = get(history);
    // A run that has taken several messages of the person can have begun before the pages that are held.
    const heldSince = (held?.hasMore && held.messages[0]?._createdAt) || 0;
    const live = get(arrived).filter(
      (message) =>
        !get(storedIds).has(stableMessageId(message)) &&
        (message._partial || (message._createdAt ?? Infinity) >= heldSince),
    );
    return live.length > 0 ? live : noMessages;
  });
  return {
    record,
    stream,
    isBusy,
    isActive,
    status: atom((get) => {
      if (get(requests).length > 0) return "blocked";
      if (get(stream).running) return "running";
      if (get(isActive)) return get(waitsElsewhere) ? "blocked" : "running";
      return restingStatusOf(get(record));
    }),
    requests,
    waitsElsewhere,
    planMode: atom<boolean | null>(null),
    streamError: atom<string | null>(null),
    contextUsage: atom<ContextUsageReading | null>(null),
    history,
    historyError: atom<string | null>(null),
    historyEpoch: atom(0),
    arrived,
    liveMessages,
    messages: atom((get) => [...(get(history)?.messages ?? []), ...get(liveMessages)]),
  };
}
