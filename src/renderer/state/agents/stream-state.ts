import type { RetryAttempt, RetryStatus, SDKMessage } from "@riziro/shared/messages";

/**
 * How a session's run stands. What the agent says and does is not in here but in the session's live messages, so this
 * changes a few times in a turn and not with every word.
 */
export interface AgentStreamingState {
  readonly running: boolean;
  /** Known once the host has begun the run. */
  readonly runId?: string | undefined;
  readonly model?: string | undefined;
  /** Also tells one run from another. */
  readonly startedAt?: number | undefined;
  /** The agent has answered, and its turn waits for background tasks. */
  readonly backgroundWaiting?: boolean;
  /** When it was last woken from that. */
  readonly resumedAt?: number | undefined;
  /** The runtime says that it is compacting the context. */
  readonly isCompacting?: boolean;
  /** The turn is a "/compact" that this page has sent. */
  readonly compactInFlight?: boolean;
  readonly retrying?: AgentRetryState | undefined;
  /** The person has asked for a stop, and the host has not confirmed it. */
  readonly stopping?: boolean;
}

export interface AgentRetryState {
  readonly currentAttempt: number;
  readonly maxAttempts: number;
  /** The oldest first. */
  readonly history: readonly RetryAttempt[];
  /** No attempt is left. */
  readonly failed: boolean;
}

export type AgentStreamEvent = { type: "message"; message: SDKMessage } | ({ type: "retry" } & RetryStatus);

export const idleStream: AgentStreamingState = { running: false };

export function settleAgentStreamingState(state: AgentStreamingState): AgentStreamingState {
  return {
    ...withoutRetry(state),
    running: false,
    backgroundWaiting: false,
    stopping: false,
    isCompacting: false,
    compactInFlight: false,
  };
}

/** The host has begun a run, or repeats that it has: the one that this page has asked for, or another. */
export function withStartedRun(
  state: AgentStreamingState,
  run: Pick<AgentStreamingState, "runId" | "startedAt" | "model">,
): AgentStreamingState {
  if (state.running && !isSameRun(state, run)) return state;
  const isShown = state.running && (state.runId ?? run.runId) === run.runId;
  return isShown ? { ...state, runId: run.runId, retrying: undefined } : { running: true, ...run };
}

/** Whether a report speaks of the run that is shown. The host may take a later time for its start, never an earlier. */
export function isSameRun(state: AgentStreamingState, { startedAt }: Pick<AgentStreamingState, "startedAt">): boolean {
  return state.startedAt === undefined || startedAt === undefined || startedAt >= state.startedAt;
}

/** Answers the very state that it was given when the event changes nothing. */
export function agentStreamReducer(state: AgentStreamingState, event: AgentStreamEvent): AgentStreamingState {
  return event.type === "message" ? withMessage(state, event.message) : withRetry(state, event);
}

const compactionEnds = ["compact_boundary", "compact_noop", "compact_skipped"];

function withMessage(state: AgentStreamingState, message: SDKMessage): AgentStreamingState {
  // The model answers again, so the retries have ended.
  if ((message.type === "assistant" && !message.error) || message.type === "result") return withoutRetry(state);
  if (message.type !== "system") return state;
  const { subtype, status, compact_result } = message;
  if (subtype === "compacting" || status === "compacting") return { ...state, isCompacting: true };
  return compact_result !== undefined || compactionEnds.includes(subtype) ? { ...state, isCompacting: false } : state;
}

function withRetry(state: AgentStreamingState, retry: RetryStatus): AgentStreamingState {
  if (retry.status === "cleared") return state.retrying ? { ...state, retrying: undefined } : state;
  if (retry.status === "starting") {
    const { attempt, maxAttempts } = retry;
    // After the model's client has tried a few times, the turn may go on trying, and counts anew.
    if (state.retrying?.maxAttempts === maxAttempts) return state;
    return { ...state, retrying: { currentAttempt: attempt, maxAttempts, history: [], failed: false } };
  }
  const { maxAttempts = 3, history = [] } = state.retrying ?? {};
  const { attemptData, status } = retry;
  const failed = status === "failed";
  return {
    ...state,
    retrying: { currentAttempt: attemptData.attempt, maxAttempts, history: [...history, attemptData], failed },
  };
}

/** Retries that have failed stay, to be read. */
function withoutRetry(state: AgentStreamingState): AgentStreamingState {
  return state.retrying && !state.retrying.failed ? { ...state, retrying: undefined } : state;
}
