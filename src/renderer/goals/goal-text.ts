import { goalReasonCode, type AgentGoal, type GoalStatus } from "@riziro/shared/goals";
import { draftInWords, parseQuotedFileBlocks } from "@riziro/shared/quotes";

/** A goal with its mentions by name and its quotes by number, on one or two lines. */
export const goalInWords = (goal: string): string =>
  draftInWords(parseQuotedFileBlocks(goal).text).replace(/\s+/g, " ").trim();

/** Of one that was put away, whether it had been reached: clearing stores every goal as a stopped one. */
export function goalOutcome(goal: AgentGoal): GoalStatus {
  const wasReached = goalReasonCode(goal) === "cleared" && goal.lifecycle.at(-1)?.from === "completed";
  return wasReached ? "completed" : goal.status;
}
