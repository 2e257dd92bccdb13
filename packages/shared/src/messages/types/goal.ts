export type GoalStatus =
  "active" | "stopping" | "paused" | "blocked" | "failed" | "budget_limited" | "stopped" | "completed";

/** What an agent works towards over many turns. */
export interface AgentGoal {
  id: string;
  sessionId: string;
  goal: string;
  status: GoalStatus;
  iteration: number;
  consecutiveFailures: number;
  startedAt: number;
  updatedAt: number;
  limits: GoalLimits;
  contract?: GoalContract;
  revision: number;
  reasonCode?: string;
  reasonDetail?: string;
  stopReason?: string;
  lifecycle: GoalLifecycleEntry[];
  elapsedMs?: number;
  usage?: { totalTokens?: number };
  activeRunId?: string;
  waiting?: "plan_mode";
  retry?: { attempt: number; nextAt: number; error: string };
  idleCheckin?: { count: number; nextAt?: number; paused?: boolean };
  history?: GoalTurnRecord[];
  lastSummary?: string;
  lastEvidence?: string;
}

export interface GoalLimits {
  maxIterations?: number;
  maxDurationMs?: number;
  maxTokens?: number;
  maxConsecutiveFailures?: number;
}

export interface GoalContract {
  verification?: string;
  constraints?: string;
  stopWhen?: string;
}

export interface GoalLifecycleEntry {
  id: string;
  goalId: string;
  sessionId: string;
  /** Absent for the first entry. */
  from?: GoalStatus;
  to: GoalStatus | "cleared";
  reason: string;
  detail?: string;
  revision: number;
  at: number;
  runId?: string;
}

export interface GoalTurnRecord {
  iteration: number;
  startedAt: number;
  finishedAt: number;
  status: string;
  outcome?: string;
  error?: string;
  summary?: string;
  evidence?: string;
  usage?: { totalTokens?: number };
}

/** Null removes a limit. */
export interface GoalPatch {
  goal?: string;
  contract?: GoalContract;
  limits?: { [Limit in keyof GoalLimits]?: number | null };
}

export interface GoalOverviewEntry {
  goal: AgentGoal;
  sessionTitle?: string;
}

export interface GoalProposal extends GoalContract {
  id: string;
  sessionId: string;
  objective: string;
  rationale: string;
  createdAt: number;
}
