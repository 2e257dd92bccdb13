export type GoalStatus =
  "active" | "stopping" | "paused" | "blocked" | "failed" | "budget_limited" | "stopped" | "completed";

/** What an agent works towards over many turns. A session has one at most that is not finished. */
export interface AgentGoal {
  id: string;
  sessionId: string;
  goal: string;
  status: GoalStatus;
  /** Turns that were started. */
  iteration: number;
  /** Turns in a row that brought no progress. */
  consecutiveFailures: number;
  startedAt: number;
  updatedAt: number;
  limits: GoalLimits;
  contract?: GoalContract;
  /** Raised by every change; the first is 1. */
  revision: number;
  reasonCode?: GoalReasonCode;
  reasonDetail?: string;
  stopReason?: string;
  /** Who was away knows that the program's end has paused it: the change in its log that was told. */
  toldPause?: string;
  lifecycle: GoalLifecycleEntry[];
  /** Time that turns took; waiting does not count. */
  elapsedMs?: number;
  usage?: GoalUsage;
  /** The turn in progress, by the trigger under which the run ledger has it. */
  activeRunId?: string;
  turnStartedAt?: number;
  /** The goal's next turn begins when the session may act again, or when the work that it has shared out is done. */
  waiting?: "plan_mode" | "children";
  retry?: { attempt: number; nextAt: number; error: string };
  idleCheckin?: { count: number; nextAt?: number; paused?: boolean };
  history?: GoalTurnRecord[];
  lastSummary?: string;
  lastEvidence?: string[];
  /** The todo that an earlier version has made for it. Today its id follows from the goal's. */
  blockedTodoId?: string;
}

/** An absent limit means none. */
export interface GoalLimits {
  maxIterations?: number;
  maxDurationMs?: number;
  maxTokens?: number;
  maxConsecutiveFailures?: number;
}

export interface GoalContract {
  /** What proves the goal reached. */
  verification?: string;
  constraints?: string;
  /** When the agent should stop and ask. */
  stopWhen?: string;
}

export interface GoalUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
}

export interface GoalLifecycleEntry {
  id: string;
  goalId: string;
  sessionId: string;
  /** Null for the first entry. */
  from: GoalStatus | null;
  to: GoalTransitionTarget;
  reason: GoalReasonCode;
  detail?: string;
  /** The revision that this change made. */
  revision: number;
  at: number;
  runId?: string;
}

/** A cleared goal is stored as a stopped one, so "cleared" is no status. */
export type GoalTransitionTarget = GoalStatus | "cleared";

export interface GoalTurnRecord {
  iteration: number;
  startedAt: number;
  finishedAt: number;
  /** What the agent says about the goal. */
  status: "continue" | "complete" | "blocked";
  /** How the turn itself went. */
  outcome?: "success" | "failed" | "stopped" | "deferred";
  error?: string;
  summary: string;
  evidence: string[];
  usage?: GoalUsage;
}

export const GOAL_REASON_CODES = [
  "created",
  "resumed",
  "user_pause",
  "user_stop",
  "user_interrupt",
  "app_restart",
  "retry_exhausted",
  "run_error",
  "blocked",
  "failed",
  "budget_limited",
  "completed",
  "cleared",
  "unknown",
] as const;
export type GoalReasonCode = (typeof GOAL_REASON_CODES)[number];
