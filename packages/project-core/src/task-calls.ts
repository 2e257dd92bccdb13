/** The runtimes have a list of steps of their own. What an agent does there shows in the graph too. */
import { isRecord, asTextOrNumber } from "@riziro/shared";
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";
import type { TaskGraphEvent } from "./task-events";
import { isTaskStatus } from "./task-status";
import { parseTaskText } from "./task-text";

export interface FinishedCall {
  toolName: string;
  toolUseId: string;
  input: unknown;
  /** As the runtime has stored the task. */
  result: unknown;
}

interface CallCircumstances {
  sessionId: string;
  timestamp: number;
  /** The task that such a call has touched last. */
  currentTaskId?: string | undefined;
}

/**
 * Takes the first name that has a value at all. When that value yields empty text the result is
 * undefined, and later names are not tried.
 */
const text = (record: unknown, ...names: string[]): string | undefined => {
  const value = isRecord(record) ? names.map((name) => record[name]).find((each) => each !== undefined) : undefined;
  return asTextOrNumber(value) || undefined;
};
/**
 * Undefined for what is no list, so that callers can tell it from an empty one.
 */
const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((each): each is string => typeof each === "string") : undefined;

export const isTaskCall = (toolName: string): boolean => toolName === "TaskCreate" || toolName === "TaskUpdate";

/** The first of them names the task that is touched. */
export function eventsOfTaskCall(
  { toolName, toolUseId, input, result }: FinishedCall,
  graph: Pick<TaskGraph, "nodes">,
  { sessionId, timestamp, currentTaskId }: CallCircumstances,
): TaskGraphEvent[] {
  const given = isRecord(input) ? input : {};
  // The stored task may lie under `task` or be the result itself.
  const stored = isRecord(result) && isRecord(result.task) ? result.task : result;
  // A new task falls back on the id of the call, while an update that names no task yields no
  // events.
  const taskId = toolName === "TaskCreate" ? (text(stored, "id") ?? toolUseId) : text(given, "taskId", "task_id", "id");
  if (!taskId) return [];
  const event = (type: string, payload: object) => ({ type, taskId, timestamp, payload: { ...payload } });
  const description = text(given, "description") ?? "";
  const marks = parseTaskText(description);
  const dependsOn = texts(given.dependsOn);

  if (toolName === "TaskCreate") {
    const forkFrom = text(given, "forkFrom") ?? marks.forkFrom;
    // An empty `dependsOn` list counts as a statement too and keeps links from being implied.
    // Dependencies found only as marks are not copied into the payload: they stay in the
    // description, where `describe` reads them when the event is applied.
    const isLinked = dependsOn !== undefined || marks.dependsOn.length > 0 || forkFrom !== undefined;
    const links = isLinked
      ? { dependsOn: dependsOn ?? [], ...(forkFrom && { forkFrom }) }
      : impliedLinks(graph, taskId, currentTaskId);
    const subject = text(given, "subject") ?? text(stored, "subject") ?? "未命名任务";
    // Creation has to come first, since events for a task that is not in the graph have no effect
    // on it.
    return [event("task_created", { subject, description, ...links }), event("task_session_linked", { sessionId })];
  }

  // "deleted" is not among the task statuses, so it becomes an event of its own.
  const { status } = given;
  // Only fields present in the input are passed on; their values stay unchecked here and are
  // sorted out by `describe`.
  const changes = Object.fromEntries(
    ["subject", "description", "dependsOn"].flatMap((name) => (name in given ? [[name, given[name]]] : [])),
  );
  // The abandonment goes last and so meets the new status: "in_progress" with a reason ends as
  // cancelled, "completed" with a reason stays completed.
  const reason = marks.abandonReason ?? text(given, "abandonReason");
  return [
    ...(status === "deleted" ? [event("task_deleted", { source: "agent" })] : []),
    ...(isTaskStatus(status) ? [event("task_status_changed", { newStatus: status })] : []),
    ...(Object.keys(changes).length > 0 ? [event("task_updated", changes)] : []),
    ...(reason ? [abandonment(taskId, timestamp, reason)] : []),
  ];
}

/** A task for which its agent names no other one comes from the current task, or else after the one that was finished last. */
export function impliedLinks(
  { nodes }: Pick<TaskGraph, "nodes">,
  taskId: string,
  currentTaskId: string | undefined,
): Pick<TaskGraphNode, "dependsOn" | "forkFrom"> {
  // A fork adds no dependency, so the new task need not wait for the current one.
  if (currentTaskId !== undefined && currentTaskId !== taskId) return { dependsOn: [], forkFrom: currentTaskId };
  // The task itself is left out because the graph may hold it already, and it must not wait for
  // itself.
  const done = Object.values(nodes).filter(({ id, status }) => status === "completed" && id !== taskId);
  const last = done.sort((one, other) => other.updatedAt - one.updatedAt)[0];
  return { dependsOn: last ? [last.id] : [] };
}

/**
 * Read by `abandon` in the fold, which takes over reason, confidence and evidence but not
 * `source`.
 */
export const abandonment = (taskId: string, timestamp: number, reason: string): TaskGraphEvent => ({
  type: "task_abandon_annotated",
  taskId,
  timestamp,
  payload: { reason, confidence: 1, evidenceTurns: [], source: "agent" },
});
