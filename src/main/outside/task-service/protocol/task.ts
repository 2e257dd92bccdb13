/** A task from its acceptance to its end, and what is told of it on the way. */
import { ProtocolError } from "./protocol-error";
import type { TaskRequest } from "./task-request";

/**
 * An empty list marks a status as final, and isTerminalTaskStatus relies on that. No list names
 * cancelled or expired, because assertTaskTransition allows these two from every status that is
 * not final.
 */
const FOLLOWING = {
  created: ["queued"],
  queued: ["routing", "failed"],
  routing: ["accepted"],
  accepted: ["running"],
  running: ["waiting_for_approval", "waiting_for_input", "paused", "completed", "failed"],
  waiting_for_approval: ["running", "waiting_for_input", "completed", "failed"],
  waiting_for_input: ["running", "waiting_for_approval", "completed", "failed"],
  paused: ["running", "failed"],
  completed: [],
  failed: [],
  cancelled: [],
  expired: [],
} as const;

export type TaskStatus = keyof typeof FOLLOWING;

export interface Task {
  request: TaskRequest;
  status: TaskStatus;
  /** Milliseconds, as all times here. */
  createdAt: number;
  updatedAt: number;
  /**
   * Present only while the task waits for this approval: applyTaskTransition drops it on each move
   * and sets it again on entering waiting_for_approval. The input id below works the same way.
   */
  pendingApprovalId?: string;
  pendingInputRequestId?: string;
  failureReason?: string;
  runIds: string[];
  /** Of the program that has ordered it, and of its orchestrator when it was taken. */
  pairingIds?: readonly string[];
}

export type TaskEventType =
  | "task.created"
  | "task.accepted"
  | "task.started"
  | "task.progress"
  | "task.artifact_created"
  | "task.paused"
  | "task.completed"
  | "task.failed"
  | "task.cancelled"
  | "task.expired";

export interface TaskEvent {
  eventId: string;
  /** 1, 2, 3 … for each task. */
  eventSequence: number;
  taskId: string;
  type: TaskEventType;
  occurredAt: number;
  producerAgentId: string;
  payload: object;
}

export interface TaskArtifact {
  artifactId: string;
  taskId: string;
  kind: "log";
  mimeType: string;
  createdAt: number;
  label: string;
  expiresAt?: number;
}

export interface TaskResult {
  status: "completed";
  summary: string;
  changedFiles: string[];
  testResults: string[];
  artifacts: TaskArtifact[];
  evidence: { type: string; ref: string }[];
  blockers: string[];
  nextActions: string[];
}

/**
 * Looks at own keys only, so that a stored "toString" or "constructor" does not pass for a status.
 */
export const isTaskStatus = (status: unknown): status is TaskStatus => Object.hasOwn(FOLLOWING, String(status));
export const isTerminalTaskStatus = (status: TaskStatus): boolean => FOLLOWING[status].length === 0;

/** Of which moves the followers of a task hear. */
export const EVENT_OF_STATUS: Partial<Record<TaskStatus, TaskEventType>> = {
  accepted: "task.accepted",
  running: "task.started",
  paused: "task.paused",
  completed: "task.completed",
  failed: "task.failed",
  cancelled: "task.cancelled",
  expired: "task.expired",
};
/** Nothing follows these. */
export const isLastEvent = ({ type }: TaskEvent): boolean => lastEvents.includes(type);
/**
 * Derived from FOLLOWING, which gives the events of completed, failed, cancelled and expired.
 * isLastEvent above may refer to it because it reads the list only when called, after the module
 * has loaded.
 */
const lastEvents = (Object.keys(FOLLOWING) as TaskStatus[])
  .filter(isTerminalTaskStatus)
  .map((status) => EVENT_OF_STATUS[status]);

export interface TransitionExtras {
  pendingApprovalId?: string;
  pendingInputRequestId?: string;
  failureReason?: string;
}

function assertTaskTransition(from: TaskStatus, to: TaskStatus): void {
  const following: readonly TaskStatus[] = FOLLOWING[from];
  // So queued may become expired, but completed may not become cancelled. Staying put is no move
  // either: running to running is refused.
  const isGivenUp = (to === "cancelled" || to === "expired") && !isTerminalTaskStatus(from);
  if (isGivenUp || following.includes(to)) return;
  throw new ProtocolError("INVALID_STATE_TRANSITION", `任务状态不能从 ${from} 变为 ${to}`);
}

/**
 * Returns a new task and leaves the given one as it was, so the caller has to store the result. A
 * refused move throws before anything is built.
 */
export function applyTaskTransition(task: Task, to: TaskStatus, now: number, extras: TransitionExtras = {}): Task {
  assertTaskTransition(task.status, to);
  // Both pending ids go on every move, so a task that runs again does not carry a question that is
  // already settled.
  const { pendingApprovalId: _, pendingInputRequestId: __, ...kept } = task;
  const { pendingApprovalId, pendingInputRequestId, failureReason } = extras;
  // An empty id is refused like a missing one. It is called only for the status that needs the
  // field; ids and a failureReason handed over with other moves are ignored.
  const needs = (id: string | undefined, field: string) => {
    if (!id) throw new ProtocolError("VALIDATION_FAILED", `进入 ${to} 必须携带 ${field}（恢复上下文必需）`);
    return { [field]: id };
  };
  return {
    ...kept,
    status: to,
    updatedAt: now,
    ...(to === "waiting_for_approval" && needs(pendingApprovalId, "pendingApprovalId")),
    ...(to === "waiting_for_input" && needs(pendingInputRequestId, "pendingInputRequestId")),
    ...(to === "failed" && failureReason && { failureReason }),
  };
}
