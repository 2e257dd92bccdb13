import { getReadyTasks } from "@riziro/project-core";
import type { TaskGraph } from "@riziro/shared/messages";
import { currentGoalOf, type GovernorCandidate, type HarnessSnapshot } from "./snapshot";

/**
 * The proposal by which the person may go on with this task, as long as it holds. It is used up by a turn that was done,
 * and by none that was stopped or broke off.
 */
export function findContinuation(
  snapshot: HarnessSnapshot,
  graph: TaskGraph,
  taskId: string,
): GovernorCandidate | undefined {
  const goal = currentGoalOf(snapshot);
  if (!goal || goal.state === "settled" || goal.policy.governorMode !== "shadow") return undefined;
  const last = [...snapshot.turns.values()].findLast(({ activeTaskId }) => activeTaskId === taskId);
  const isCutOff = last?.state === "interrupted" || last?.state === "failed";
  // The agent had begun with it, and nobody works on it now.
  const isLeft = isCutOff && graph.nodes[taskId]?.status === "in_progress";
  if (!isLeft && !getReadyTasks(graph).some(({ id }) => id === taskId)) return undefined;
  return [...snapshot.candidates.values()].findLast((candidate) => {
    const { action, blockedReason, fingerprint } = candidate;
    const isOffered = action === "ready_task" && blockedReason === "shadow_mode";
    return candidate.taskId === taskId && isOffered && (isCutOff || !snapshot.manuallyContinued.has(fingerprint));
  });
}
