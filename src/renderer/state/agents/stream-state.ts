import type { ContextUsageReading, RetryAttempt, RetryStatus, SDKMessage } from "@riziro/shared/messages";

/**
 * How a session's run stands. What the agent says and does is not in here but in the session's live messages, so this
 * changes a few times in a turn and not with every word.
 */
export interface AgentStreamingState {
  readonly running: boolean;
  readonly runId?: string | undefined;
  readonly model?: string | undefined;
  /** Also tells one run from another while there is no run id. */
  readonly startedAt?: number | undefined;
  readonly thinkingEstimatedTokens?: number | undefined;
  /** The runtime says that it is compacting the context. */
  readonly isCompacting?: boolean;
  /** The turn is a "/compact" that this page has sent. */
  readonly compactInFlight?: boolean;
  readonly retrying?: AgentRetryState | undefined;
  /** The person has asked for a stop, and the host has not confirmed it. */
  readonly stopping?: boolean;
  /** The turn has answered, and its background tasks go on. */
  readonly backgroundWaiting?: boolean;

  readonly contextWindow?: number | undefined;
  /** The newest reading; none after a compaction until the next one. */
  readonly usage?: ContextUsageReading | undefined;
  readonly costUsd?: number | undefined;
  /** Counts the compactions. */
  readonly contextUsageEpoch?: number | undefined;
}

export interface AgentRetryState {
  readonly currentAttempt: number;
  readonly maxAttempts: number;
  /** The oldest first. */
  readonly history: readonly RetryAttempt[];
  /** No attempt is left. */
  readonly failed: boolean;
}

export type AgentStreamEvent =
  | { type: "message"; message: SDKMessage; contextUsage?: ContextUsageReading | undefined }
  | ({ type: "retry" } & RetryStatus)
  | { type: "context_window"; contextWindow: number }
  | { type: "run_resumed" };

export const idleStream: AgentStreamingState = { running: false };

/** A new run keeps of the one before only how full the context is. */
export function startedStream(
  { contextWindow, usage, contextUsageEpoch }: AgentStreamingState,
  run: Pick<AgentStreamingState, "runId" | "model" | "startedAt" | "isCompacting" | "compactInFlight">,
): AgentStreamingState {
  return { running: true, contextWindow, usage, contextUsageEpoch, ...run };
}

export function settleAgentStreamingState(state: AgentStreamingState, backgroundWaiting = false): AgentStreamingState {
  return {
    ...withoutRetry(state),
    running: false,
    backgroundWaiting,
    stopping: false,
    isCompacting: false,
    compactInFlight: false,
  };
}

/** Whether a report speaks of the run that is shown. What names no run is taken to. */
export function isSameRun(state: AgentStreamingState, run: Pick<AgentStreamingState, "runId" | "startedAt">): boolean {
  if (state.runId && run.runId) return state.runId === run.runId;
  // The host may take a later time for the start than the page did, never an earlier one.
  return state.startedAt === undefined || run.startedAt === undefined || run.startedAt >= state.startedAt;
}

/** Answers the very state that it was given when the event changes nothing. */
export function agentStreamReducer(state: AgentStreamingState, event: AgentStreamEvent): AgentStreamingState {
  switch (event.type) {
    case "message":
      return withMessage(withUsage(state, event.contextUsage), event.message);
    case "retry":
      return withRetry(state, event);
    case "context_window":
      return { ...state, contextWindow: event.contextWindow };
    case "run_resumed":
      return { ...state, running: true, backgroundWaiting: false };
  }
}

function withUsage(state: AgentStreamingState, usage: ContextUsageReading | undefined): AgentStreamingState {
  if (!usage || !Number.isSafeInteger(usage.inputTokens) || usage.inputTokens <= 0) return state;
  const contextWindow = usage.contextWindow ?? state.contextWindow;
  const isKnown = usage.inputTokens === state.usage?.inputTokens && usage.outputTokens === state.usage.outputTokens;
  return isKnown && contextWindow === state.contextWindow ? state : { ...state, usage, contextWindow };
}

function withMessage(state: AgentStreamingState, message: SDKMessage): AgentStreamingState {
  // The model answers again, so the retries have ended.
  if (message.type === "assistant") return message.error ? state : withoutRetry(state);
  if (message.type === "result") return { ...withoutRetry(state), costUsd: message.total_cost_usd ?? state.costUsd };
  if (message.type !== "system") return state;

  const { subtype, status, compact_result, estimated_tokens } = message;
  if (estimated_tokens !== undefined) return { ...state, thinkingEstimatedTokens: estimated_tokens };
  if (subtype === "compacting" || (subtype === "status" && status === "compacting")) {
    return { ...state, isCompacting: true };
  }
  if (subtype === "compact_boundary") {
    return { ...state, isCompacting: false, usage: undefined, contextUsageEpoch: (state.contextUsageEpoch ?? 0) + 1 };
  }
  const hasCompactionEnded = compact_result !== undefined || ["compact_noop", "compact_skipped"].includes(subtype);
  return hasCompactionEnded ? { ...state, isCompacting: false } : state;
}

function withRetry(state: AgentStreamingState, retry: RetryStatus): AgentStreamingState {
  if (retry.status === "cleared") return state.retrying ? { ...state, retrying: undefined } : state;
  if (retry.status === "starting") {
    if (state.retrying) return state;
    const { attempt, maxAttempts } = retry;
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
