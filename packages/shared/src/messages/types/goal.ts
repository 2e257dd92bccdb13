import type { AgentGoal, GoalContract, GoalLimits } from "../../goals";

export type { AgentGoal, GoalContract };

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
