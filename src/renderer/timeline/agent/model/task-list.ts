import { isGoalNotice } from "@riziro/shared/transcripts";
import { isRecord, parseJson } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { recordsField, textField, type ToolCall } from "../../tools/tool-call";
import type { TimelineItem, TurnItem } from "./timeline-items";
import { turnSteps, type TurnStep } from "./turn-steps";

export interface TaskListEntry {
  id: string;
  subject: string;
  status: string;
  /** What it is called while it is worked on. */
  activeForm?: string;
}

type ToolStep = TurnStep & { type: "tool" };

/** Such a call shows as a change of the list, and has no row. One that failed has changed nothing, and keeps its row. */
export const isTaskStep = (step: TurnStep): step is ToolStep =>
  step.type === "tool" && !step.call.isError && ["TaskCreate", "TaskUpdate", "TodoWrite"].includes(step.call.toolName);

function idIn(record: unknown, ...names: string[]): string | undefined {
  const id =
    isRecord(record) && names.map((name) => record[name]).find((each) => ["string", "number"].includes(typeof each));
  return id || id === 0 ? String(id) : undefined;
}

/** The task as the runtime says that it has stored it. */
function storedTask({ details, result = "" }: ToolCall): unknown {
  const told = [details, parseJson(result)].find((each) => isRecord(each) && isRecord(each.task));
  return isRecord(told) ? told.task : { id: /task\s*#(\d+)/i.exec(result)?.[1] };
}

const statusOf = (record: unknown) => textField(record, "status").trim().toLowerCase().replace(/[\s-]/g, "_");

/**
 * The tasks that these steps have touched, in the order in which they came up. `earlier` names those of other turns;
 * `continued` is the list that the steps go on with.
 */
export function buildTaskList(
  steps: readonly TurnStep[],
  state: "running" | "ended" | "stopped",
  earlier: ReadonlyMap<string, string> = new Map(),
  continued: readonly TaskListEntry[] = [],
): TaskListEntry[] {
  const tasks = new Map(continued.map((task) => [task.id, task]));
  let todos = 0;
  // Until a call has been answered its input may be half written, and it may yet be refused.
  for (const { call } of steps.filter(isTaskStep).filter((step) => step.call.isDone)) {
    const { toolName, input } = call;
    if (toolName === "TodoWrite") {
      if (!isRecord(input) || !Array.isArray(input.todos)) continue;
      for (const id of tasks.keys()) if (id.startsWith("todo-")) tasks.delete(id);
      for (const todo of recordsField(input, "todos")) {
        const id = `todo-${todos++}`;
        const [subject, activeForm] = [textField(todo, "subject", "content"), textField(todo, "activeForm")];
        tasks.set(id, { id, subject, status: statusOf(todo) || "pending", activeForm });
      }
      continue;
    }
    const stored = storedTask(call);
    const isNew = toolName === "TaskCreate";
    const id = isNew ? (idIn(stored, "id") ?? call.id) : idIn(input, "taskId", "task_id", "id");
    if (!id) continue;
    const former = isNew ? undefined : tasks.get(id);
    const subject =
      textField(input, "subject") ||
      former?.subject ||
      textField(stored, "subject") ||
      (isNew ? textField(input, "description") || "未命名任务" : earlier.get(id));
    // The host has kept it open: others still work on it.
    const isRefused = !isNew && /"completionBlocked":\s*true/.test(call.result ?? "");
    const status = isNew ? "pending" : (!isRefused && statusOf(input)) || former?.status || "pending";
    if (subject)
      tasks.set(id, { id, subject, status, activeForm: textField(input, "activeForm") || former?.activeForm });
  }
  const inProgress = { running: "in_progress", ended: "pending", stopped: "cancelled" }[state];
  return [...tasks.values()]
    .filter(({ status }) => status !== "deleted")
    .map((task) => (task.status === "in_progress" ? { ...task, status: inProgress } : task));
}

/** What the list of a turn takes from the turns before it. */
interface TaskHistory {
  /** By the tasks' ids: an update may name its task by number alone. */
  subjects: ReadonlyMap<string, string>;
  /** Of the turn with this key; any other key stands for the turn that comes next. */
  continuedBy(key: string): readonly TaskListEntry[] | undefined;
}

const taskStepsOfTurn = new WeakMap<TimelineItem, TurnStep[]>();

function taskStepsOf(turn: TurnItem): TurnStep[] {
  const steps = taskStepsOfTurn.get(turn) ?? turnSteps(turn, false).filter(isTaskStep);
  taskStepsOfTurn.set(turn, steps);
  return steps;
}

/** The turn whose list is the newest. */
export const lastTurnWithTasks = (items: readonly TimelineItem[]): TimelineItem | undefined =>
  items.findLast((item) => item.type === "assistant-turn" && taskStepsOf(item).length > 0);

/** Stands in the user's place, and sets no new task. */
const isNews = (message: SDKMessage) => Array.isArray(message._taskReturnReferences) || isGoalNotice(message);

/**
 * A turn that no prompt began (after a background task's end, a compaction or news of child sessions, or in the next
 * round of a goal) goes on with the unfinished list.
 */
export function collectTaskHistory(items: readonly TimelineItem[]): TaskHistory {
  const subjects = new Map<string, string>();
  const continued = new Map<string, TaskListEntry[] | undefined>();
  let unfinished: TaskListEntry[] | undefined;
  let isPrompted = false;
  for (const item of items) {
    if (item.type === "system") isPrompted &&= !item.message.task_id;
    else if (item.type === "user") isPrompted ||= !isNews(item.message);
    else {
      continued.set(item.key, isPrompted ? undefined : unfinished);
      isPrompted = false;
      const steps = taskStepsOf(item);
      if (steps.length === 0) continue;
      const tasks = buildTaskList(steps, "running", subjects, continued.get(item.key));
      for (const { id, subject } of tasks) subjects.set(id, subject);
      unfinished = tasks.some(({ status }) => status !== "completed") ? tasks : undefined;
    }
  }
  const next = isPrompted ? undefined : unfinished;
  return { subjects, continuedBy: (key) => (continued.has(key) ? continued.get(key) : next) };
}
