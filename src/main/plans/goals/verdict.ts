/** What a turn that has run means for its goal. */
import {
  reachedGoalLimit,
  type AgentGoal,
  type GoalStatus,
  type GoalTurnRecord,
  type GoalUsage,
} from "@riziro/shared/goals";

export interface GoalTurnResult extends Pick<GoalTurnRecord, "status" | "summary" | "evidence" | "error"> {
  /** "deferred": the session was taken by another turn, and nothing has run. "stopped": by the person. */
  outcome: "success" | "failed" | "stopped" | "deferred";
  /** The agent was not to blame: its run broke off, and may be tried again later, or not. */
  hindrance?: "passing" | "lasting";
  usage?: GoalUsage | undefined;
}

interface GoalVerdict {
  /** Absent when the goal goes on. */
  to?: GoalStatus;
  detail?: string | undefined;
  consecutiveFailures: number;
}

const hasEvidence = ({ evidence }: GoalTurnResult) => evidence.some((item) => item.trim());

/** `goal` with what this turn has cost. What the agent has reached counts for more than a limit. */
export function verdictOnTurn(result: GoalTurnResult, goal: AgentGoal): GoalVerdict {
  const { status, outcome, summary, error } = result;
  const isWithoutProgress = outcome === "failed" || (status === "complete" && !hasEvidence(result));
  if (!isWithoutProgress && status === "complete") return { to: "completed", detail: summary, consecutiveFailures: 0 };
  if (!isWithoutProgress && status === "blocked") return { to: "blocked", detail: summary, consecutiveFailures: 0 };

  const consecutiveFailures = isWithoutProgress ? goal.consecutiveFailures + 1 : 0;
  const limit = reachedGoalLimit(goal);
  if (limit) return { to: "budget_limited", detail: limit, consecutiveFailures };
  if (consecutiveFailures >= (goal.limits.maxConsecutiveFailures ?? Infinity)) {
    return { to: "failed", detail: error || "连续无进展次数达到上限", consecutiveFailures };
  }
  return { consecutiveFailures };
}
