/*
 * Answers questions about a task graph: what can start, what is held up, how the whole stands and
 * what to take up next. Nothing here changes the graph. `tasksOf` gives the common order and
 * `unmetDependencies` the common test, so a pending task is either ready or blocked and cannot be
 * both.
 */
import { isDelegatedTask } from "./delegated-tasks";
import type { TaskGraph, TaskGraphNode, TaskGraphSummary, TaskStatus } from "@riziro/shared/messages";

type Graph = Pick<TaskGraph, "nodes">;

/** Pending tasks that wait for no other one, oldest first. */
export function getReadyTasks(graph: Graph): TaskGraphNode[] {
  return tasksOf(graph).filter((task) => task.status === "pending" && unmetDependencies(graph, task).length === 0);
}

interface BlockedTask {
  task: TaskGraphNode;
  unmetDependencies: { id: string; status: TaskStatus | "missing" }[];
}

export function getBlockedTasks(graph: Graph): BlockedTask[] {
  return tasksOf(graph)
    .filter(({ status }) => status === "pending")
    .map((task) => ({ task, unmetDependencies: unmetDependencies(graph, task) }))
    .filter(({ unmetDependencies }) => unmetDependencies.length > 0);
}

export function summarizeTaskGraph(graph: Graph): TaskGraphSummary {
  const tasks = Object.values(graph.nodes);
  const statusCounts: Record<string, number> = {};
  // A status that no task has gets no entry at all, rather than a zero.
  for (const { status } of tasks) statusCounts[status] = (statusCounts[status] ?? 0) + 1;

  // `filter` makes a new array, so the sort leaves `tasks` in its order.
  const newest = (status: TaskStatus) =>
    tasks
      .filter((task) => task.status === status)
      .sort((a, b) => b.updatedAt - a.updatedAt)
      .slice(0, 3)
      .map(({ subject, artifact }) => ({ subject, artifact }));
  return {
    totalTasks: tasks.length,
    statusCounts,
    nextPending: getReadyTasks(graph).slice(0, 5),
    recentCompleted: newest("completed"),
    recentCancelled: newest("cancelled"),
  };
}

type NextTaskChoice =
  | { kind: "in_progress" | "previous_focus" | "ready"; task: TaskGraphNode; reason: string }
  | { kind: "blocked" | "graphless"; task?: undefined; reason: string };

/** What the agent should work on now. */
export function selectNextTask(graph: Graph, previousFocusTaskId?: string): NextTaskChoice {
  // What others do is no work for this agent.
  const tasks = tasksOf(graph).filter((task) => !isDelegatedTask(task));
  // Work under way wins even over the previous focus; of several such tasks the oldest is taken.
  const current = tasks.find(({ status }) => status === "in_progress");
  if (current) return { kind: "in_progress", task: current, reason: "选择现有进行中的任务" };

  // The whole graph goes in and delegated tasks are dropped afterwards. Dropped before, they would
  // count as "missing" for the tasks that depend on them.
  const ready = getReadyTasks(graph).filter((task) => !isDelegatedTask(task));
  const previous = ready.find(({ id }) => id === previousFocusTaskId);
  if (previous) return { kind: "previous_focus", task: previous, reason: "沿用仍可执行的上次焦点任务" };
  if (ready[0]) return { kind: "ready", task: ready[0], reason: "选择创建时间最早的就绪任务" };

  if (Object.keys(graph.nodes).length === 0) return { kind: "graphless", reason: "当前会话尚无任务图" };
  const isOpen = ({ status }: TaskGraphNode) => status === "pending" || status === "in_progress";
  // Own open tasks are asked about first. If all of them are finished and a delegated one is still
  // pending, the second text is given.
  const reason = tasks.some(isOpen)
    ? "图中不存在可执行任务；所有待处理任务均被依赖阻塞或图存在循环"
    : tasksOf(graph).some(isOpen)
      ? "图中剩下的任务都已委派给其他会话"
      : "图中的任务均已结束，没有待处理任务";
  return { kind: "blocked", reason };
}

/** Oldest first; the id decides between tasks that one call created. */
function tasksOf({ nodes }: Graph): TaskGraphNode[] {
  return Object.values(nodes).sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1));
}

function unmetDependencies({ nodes }: Graph, { dependsOn }: TaskGraphNode): BlockedTask["unmetDependencies"] {
  // An id without a task stays in the list as "missing" and so blocks, as does a dependency that
  // failed or was cancelled. `Object.hasOwn` keeps an id such as "constructor" from being found on
  // the prototype.
  return dependsOn
    .map((id) => ({ id, status: Object.hasOwn(nodes, id) ? nodes[id]!.status : ("missing" as const) }))
    .filter(({ status }) => status !== "completed");
}
