/** What an agent has handed to a child session stands in its graph as a task, which only the child can do. */
import type { DelegationStatus } from "@riziro/shared/sessions";
import type { TaskStatus } from "@riziro/shared/messages";
import type { TaskGraphEvent } from "./task-events";

/**
 * Joins a delegation to its task: delegation "7" is task "delegation:7". Both event builders write
 * it and isDelegatedTask looks for it, so ids already in a log depend on it staying the same.
 */
const PREFIX = "delegation:";

export const isDelegatedTask = ({ id }: { id: string }): boolean => id.startsWith(PREFIX);

interface DelegatedWork {
  delegationId: string;
  childSessionId: string;
  title: string;
  task: string;
  /** What the parent was working on. */
  forkFrom?: string | undefined;
}

/**
 * The creation must come first, because folding passes over a status change of a task it does not
 * know. All three events share one timestamp, so only their place in the array keeps that order.
 */
export function delegationTaskEvents(work: DelegatedWork, timestamp: number): TaskGraphEvent[] {
  const { delegationId, childSessionId, title, task, forkFrom } = work;
  const common = { taskId: PREFIX + delegationId, timestamp };
  const created = { subject: title || "委派子任务", description: task, dependsOn: [], ...(forkFrom && { forkFrom }) };
  return [
    { ...common, type: "task_created", payload: created },
    { ...common, type: "task_session_linked", payload: { sessionId: delegationId, childSessionId } },
    delegationStatusEvent(delegationId, "running", timestamp),
  ];
}

/**
 * A task has no status for an interruption, so it counts as failed.
 */
const STATUSES: Record<DelegationStatus, TaskStatus> = {
  running: "in_progress",
  completed: "completed",
  failed: "failed",
  cancelled: "cancelled",
  interrupted: "failed",
};

export const delegationStatusEvent = (
  delegationId: string,
  status: DelegationStatus,
  timestamp: number,
): TaskGraphEvent => ({
  type: "task_status_changed",
  taskId: PREFIX + delegationId,
  timestamp,
  payload: { newStatus: STATUSES[status] },
});
