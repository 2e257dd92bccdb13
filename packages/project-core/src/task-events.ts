/*
 * Replays logged events into a task graph. `foldTaskGraphEvents` keeps the tasks in a map,
 * `applyEvent` works out the next state of the one task an event names, and `linkTasks` derives
 * edges and reverse links once all events are in. Tasks are copied instead of changed, so the
 * graph that was passed in stays as it was. The order of events matters, because a task must be
 * created before anything else can happen to it.
 */
import { asText } from "@riziro/shared";
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";
import { isTaskStatus } from "./task-status";
import { parseTaskText } from "./task-text";

/** One line of a session's task log. */
export interface TaskGraphEvent {
  type: string;
  taskId: string;
  timestamp: number;
  payload: Record<string, unknown>;
}

const emptyGraph: TaskGraph = { nodes: {}, edges: [], forkEdges: [], updatedAt: 0 };

/** The graph after the events, in their order. Lines that tell nothing, or of a task that never was, are passed over. */
export function foldTaskGraphEvents(events: Iterable<unknown>, graph: TaskGraph = emptyGraph): TaskGraph {
  const nodes = new Map(Object.entries(graph.nodes));
  let { updatedAt } = graph;
  for (const event of events) {
    if (!isTaskGraphEvent(event)) continue;
    // Undefined stands both for a deleted task and for one that never was; deleting an unknown id
    // does nothing.
    const next = applyEvent(nodes.get(event.taskId), event);
    if (next) nodes.set(event.taskId, next);
    else nodes.delete(event.taskId);
    // Events whose times run backwards do not turn the graph's time back: after 500 and then 300
    // it is still 500.
    updatedAt = Math.max(updatedAt, event.timestamp);
  }
  return linkTasks([...nodes.values()], updatedAt);
}

/** The graph of these tasks: who waits for whom, and who took whose place. */
function linkTasks(tasks: readonly TaskGraphNode[], updatedAt: number): TaskGraph {
  // `dependedBy` starts empty and is rebuilt from `dependsOn`. Kept from an earlier graph, it
  // would gain the same ids again with each fold.
  const nodes = new Map(tasks.map((task) => [task.id, { ...task, dependedBy: [] as string[] }]));
  // Edges run from the waiting task to the one it waits for, and stay even when that one is not in
  // the graph.
  const edges = tasks.flatMap(({ id, dependsOn }) => dependsOn.map((to) => ({ from: id, to })));
  for (const { from, to } of edges) nodes.get(to)?.dependedBy.push(from);
  // These run the other way, from the old task to the new, and need the old one to exist.
  const forkEdges = tasks.flatMap(({ id, forkFrom }) =>
    forkFrom !== undefined && nodes.has(forkFrom) ? [{ from: forkFrom, to: id }] : [],
  );
  return { nodes: Object.fromEntries(nodes), edges, forkEdges, updatedAt };
}

function applyEvent(task: TaskGraphNode | undefined, event: TaskGraphEvent): TaskGraphNode | undefined {
  const { type, taskId, timestamp, payload } = event;
  // A second creation of the same id updates the task, which keeps its status and `createdAt`.
  if (type === "task_created") return describe(task ?? newTask(taskId, timestamp), event);
  if (!task) return undefined;
  switch (type) {
    case "task_updated":
      return describe(task, event);
    case "task_status_changed":
      return isTaskStatus(payload.newStatus) ? { ...task, status: payload.newStatus, updatedAt: timestamp } : task;
    case "task_abandon_annotated":
      return abandon(task, event);
    case "task_deleted":
      return undefined;
    default:
      return task;
  }
}

/**
 * The id serves as subject until an event brings a better one.
 */
function newTask(id: string, createdAt: number): TaskGraphNode {
  return {
    id,
    subject: id,
    description: "",
    status: "pending",
    dependsOn: [],
    dependedBy: [],
    artifact: [],
    reviewStatus: "none",
    createdAt,
    updatedAt: createdAt,
  };
}

/** Dependencies only grow: an update names those that were forgotten. */
function describe(task: TaskGraphNode, event: TaskGraphEvent): TaskGraphNode {
  const { payload, timestamp } = event;
  const subject = parseTaskText(asText(payload.subject));
  const description = parseTaskText(asText(payload.description));
  // The payload's own field wins, then a mark in the description, then one in the subject.
  const forkFrom = asText(payload.forkFrom) || description.forkFrom || subject.forkFrom;
  const usage = description.usage ?? subject.usage;
  const abandonReason = description.abandonReason ?? subject.abandonReason;
  // Empty text leaves the old one standing, so an update cannot clear a subject or description.
  const next: TaskGraphNode = {
    ...task,
    subject: subject.text || task.subject,
    description: description.text || task.description,
    dependsOn: union(task.dependsOn, textsOf(payload.dependsOn), description.dependsOn, subject.dependsOn),
    artifact: union(task.artifact, description.artifacts, subject.artifacts),
    updatedAt: timestamp,
    ...(forkFrom && { forkFrom }),
    ...(usage && { usage }),
  };
  // Works on `next`, so that the new text and links are kept along with the abandonment.
  return abandonReason ? abandon(next, { ...event, payload: { reason: abandonReason, confidence: 1 } }) : next;
}

/** What is done stays done, even when its direction was given up later. */
function abandon(task: TaskGraphNode, { payload, timestamp }: TaskGraphEvent): TaskGraphNode {
  const { confidence, evidenceTurns } = payload;
  return {
    ...task,
    status: task.status === "completed" ? "completed" : "cancelled",
    abandonReason: asText(payload.reason),
    abandonConfidence: typeof confidence === "number" ? confidence : 1,
    abandonEvidence: Array.isArray(evidenceTurns) ? evidenceTurns.filter((turn) => typeof turn === "number") : [],
    updatedAt: timestamp,
  };
}
const textsOf = (value: unknown) => (Array.isArray(value) ? value.filter((item) => typeof item === "string") : []);
/**
 * Keeps the order of first sight: ["1", "2"] and ["2", "3"] give ["1", "2", "3"].
 */
const union = (...lists: string[][]) => [...new Set(lists.flat())];

/**
 * The time must be finite, as a NaN would pass through `Math.max` and stay in the graph's
 * `updatedAt`.
 */
export function isTaskGraphEvent(value: unknown): value is TaskGraphEvent {
  if (typeof value !== "object" || value === null) return false;
  const { type, taskId, timestamp, payload } = value as Partial<Record<keyof TaskGraphEvent, unknown>>;
  return (
    typeof type === "string" &&
    typeof taskId === "string" &&
    taskId !== "" &&
    Number.isFinite(timestamp) &&
    typeof payload === "object" &&
    payload !== null
  );
}
