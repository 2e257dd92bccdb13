import type { AgentGoal, GoalContract, GoalPatch } from "../../goals";

export type { AgentGoal, GoalContract, GoalPatch };

export interface GoalOverviewEntry {
  goal: AgentGoal;
  /** Title and workspace are absent when the session is gone. */
  sessionTitle?: string | undefined;
  workspaceId?: string | undefined;
  /** The goal is kept, and nothing can be done with it. */
  archived: boolean;
}

export interface GoalProposal extends GoalContract {
  id: string;
  sessionId: string;
  objective: string;
  rationale: string;
  createdAt: number;
}
