/*
 * Tells what would prove a task done, from its description and artifacts.
 */
import type { TaskGraphNode } from "@riziro/shared/messages";
import { parseTaskText } from "./task-text";

interface TaskVerificationContract {
  /** Without criteria and artifacts nothing can be proven. */
  required: boolean;
  explicitCriteria: string[];
  artifacts: string[];
}

export function getTaskVerificationContract({
  description,
  artifact,
}: Pick<TaskGraphNode, "description" | "artifact">): TaskVerificationContract {
  const { criteria } = parseTaskText(description);
  return { required: criteria.length + artifact.length > 0, explicitCriteria: criteria, artifacts: artifact };
}
