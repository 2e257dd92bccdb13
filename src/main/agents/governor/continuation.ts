import { getReadyTasks } from "@riziro/project-core";
import type { TaskGraph } from "@riziro/shared/messages";
import type { GovernorCandidate, HarnessSnapshot } from "./snapshot";

/** The proposal by which the person may go on with this task, as long as it holds. */
export function findContinuation(
  { candidates, goals, manuallyContinued }: HarnessSnapshot,
  graph: TaskGraph,
  taskId: string,
): GovernorCandidate | undefined {
  if (!getReadyTasks(graph).some(({ id }) => id === taskId)) return undefined;
  return [...candidates.values()].findLast((candidate) => {
    const { action, blockedReason, fingerprint } = candidate;
    const goal = goals.get(candidate.goalId);
    const isPursued = goal?.state === "active" && goal.policy.governorMode === "shadow";
    const isOffered = action === "ready_task" && blockedReason === "shadow_mode" && !manuallyContinued.has(fingerprint);
    return candidate.taskId === taskId && isPursued && isOffered;
  });
}
