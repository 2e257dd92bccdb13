import { goalReasonCode, type AgentGoal, type GoalStatus } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";

/** Its mentions by name, on one or two lines. */
export const goalInWords = (goal: string): string => draftInWords(goal).replace(/\s+/g, " ").trim();

/** Of one that was put away, whether it had been reached: clearing stores every goal as a stopped one. */
export function goalOutcome(goal: AgentGoal): GoalStatus {
  const wasReached = goalReasonCode(goal) === "cleared" && goal.lifecycle.at(-1)?.from === "completed";
  return wasReached ? "completed" : goal.status;
}
