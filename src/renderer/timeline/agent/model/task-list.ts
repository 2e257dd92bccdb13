import { isRecord } from "@riziro/shared";
import { parseJson } from "../../tools/read-result";
import { recordsField, textField, type ToolCall } from "../../tools/tool-call";
import type { TimelineItem } from "./timeline-items";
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

/** The tasks that these steps have touched, in the order in which they came up. `earlier` names those of other turns. */
export function buildTaskList(
  steps: readonly TurnStep[],
  state: "running" | "ended" | "stopped",
  earlier: ReadonlyMap<string, string> = new Map(),
): TaskListEntry[] {
  const tasks = new Map<string, TaskListEntry>();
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
    const status = isNew ? "pending" : statusOf(input) || former?.status || "pending";
    if (subject)
      tasks.set(id, { id, subject, status, activeForm: textField(input, "activeForm") || former?.activeForm });
  }
  const inProgress = { running: "in_progress", ended: "pending", stopped: "cancelled" }[state];
  return [...tasks.values()]
    .filter(({ status }) => status !== "deleted")
    .map((task) => (task.status === "in_progress" ? { ...task, status: inProgress } : task));
}

const tasksOfItem = new WeakMap<TimelineItem, TaskListEntry[]>();

/** An update may name its task by number alone. */
export function collectHistoricalTaskSubjects(items: readonly TimelineItem[]): Map<string, string> {
  const tasks = items.flatMap((item) => {
    if (item.type !== "assistant-turn") return [];
    if (!tasksOfItem.has(item)) tasksOfItem.set(item, buildTaskList(turnSteps(item, false), "ended"));
    return tasksOfItem.get(item)!;
  });
  return new Map(tasks.map(({ id, subject }) => [id, subject]));
}
