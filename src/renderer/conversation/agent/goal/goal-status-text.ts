/*
 * Puts a goal's state into one line from the goal, the session's requests and whether its agent is
 * running. The cases are tried in order, and goalStatusText gets what the first two leave.
 */
import { GOAL_STATUS_LABELS, goalStatusText, resumesWithMessage, type AgentGoal } from "@riziro/shared/goals";
import { useAtomValue } from "jotai";
import { agentStateOf } from "../../../state/agents";

/** How a goal stands, in one line. */
export function useGoalStatusText(goal: AgentGoal, now: number): string {
  const { requests, stream } = agentStateOf(goal.sessionId);
  // The session's requests, not to be mixed up with goal.waiting below.
  const waiting = useAtomValue(requests);
  const { running } = useAtomValue(stream);
  const label = GOAL_STATUS_LABELS[goal.status];
  if (running && resumesWithMessage(goal)) return `${label} · 答复你之后自动继续`;
  const isBetweenRounds = goal.status === "active" && !running && !goal.retry && !goal.idleCheckin && !goal.waiting;
  if (isBetweenRounds) return label;
  return goalStatusText(goal, waiting, now);
}
