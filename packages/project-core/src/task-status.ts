/*
 * Lists the task statuses for use at run time and checks unknown values against them.
 */
import type { TaskStatus } from "@riziro/shared/messages";

export const TASK_STATUSES = [
  "pending",
  "in_progress",
  "completed",
  "failed",
  "cancelled",
] as const satisfies readonly TaskStatus[];

export const isTaskStatus = (value: unknown): value is TaskStatus =>
  (TASK_STATUSES as readonly unknown[]).includes(value);
