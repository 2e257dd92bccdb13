/*
 * Shows the agent's task list with a count, a bar and one row for each task. The list is built
 * from the steps of the turn together with the history from a context, and is built anew when one
 * of these or the state changes. A long list is cut to a window around the first unfinished task
 * until the reader opens it.
 */
import { Check, Circle, ListChecks } from "lucide-react";
import { createContext, use, useMemo } from "react";
import { Button } from "../../../ui/button";
import { Progress } from "../../../ui/progress";
import { Spinner } from "../../../ui/spinner";
import { useOpened } from "../../message/use-opened";
import { taskStatuses } from "../../tools/task-results";
import { buildTaskList, collectTaskHistory, type TaskListEntry } from "../model/task-list";
import type { TurnStep } from "../model/turn-steps";

/**
 * The default is the history of no turns, so a panel without a provider builds its list from its
 * own steps.
 */
export const TaskHistoryContext = createContext(collectTaskHistory([]));

const TASK_PANEL_VISIBLE_ROWS = 8;

interface TaskProgressPanelProps {
  turnKey: string;
  steps: readonly TurnStep[];
  state: Parameters<typeof buildTaskList>[1];
}

/** Where the agent stands with the list that it keeps for itself. */
export function TaskProgressPanel({ turnKey, steps, state }: TaskProgressPanelProps) {
  const history = use(TaskHistoryContext);
  const tasks = useMemo(
    () => buildTaskList(steps, state, history.subjects, history.continuedBy(turnKey)),
    [steps, state, history, turnKey],
  );
  // This hook has to run before the return for an empty list, as React needs the same hooks in
  // each render. That return also keeps the bar below from dividing by zero.
  const { isOpen, toggle } = useOpened(`${turnKey}:tasks`);
  if (tasks.length === 0) return null;
  const completed = tasks.filter(({ status }) => status === "completed").length;
  // Of a long list the part that is being worked on.
  const next = tasks.findIndex(({ status }) => status !== "completed");
  // The window starts two rows before the first unfinished task but never runs past the end. With
  // 20 tasks and the first unfinished at index 10 it starts at min(8, 12) = 8; at index 18 it
  // starts at 12, which still fills eight rows. When all are completed, next is -1 and the window
  // falls back to 0, as it does for a short list.
  const first = Math.max(0, Math.min(next - 2, tasks.length - TASK_PANEL_VISIBLE_ROWS));
  const shown = isOpen ? tasks : tasks.slice(first, first + TASK_PANEL_VISIBLE_ROWS);
  return (
    <section
      aria-label="任务进度"
      className={`my-2 rounded-md border border-border bg-field px-3 py-2.5 text-control ${state === "running" ? "animate-appear" : ""}`}
    >
      <header className="mb-1.5 flex items-center gap-2">
        <ListChecks aria-hidden className="size-4 text-muted-foreground" />
        <span className="font-medium">任务进度</span>
        <span className="text-muted-foreground tabular-nums">
          {completed}/{tasks.length}
        </span>
        <span className="ml-auto w-24">
          <Progress label="已完成的任务" value={completed / tasks.length} />
        </span>
      </header>
      <ul className="select-text">
        {shown.map((task) => (
          <TaskRow key={task.id} task={task} />
        ))}
      </ul>
      {tasks.length > TASK_PANEL_VISIBLE_ROWS && (
        <div className="mt-1 -mb-1 -ml-2 flex text-muted-foreground">
          <Button
            size="small"
            kind="quiet"
            aria-expanded={isOpen}
            onClick={({ currentTarget }) => toggle(currentTarget)}
          >
            {isOpen ? "收起" : `展开全部 ${tasks.length} 项`}
          </Button>
        </div>
      )}
    </section>
  );
}

/**
 * A status that is missing here has no icon, and its row then shows the status in words.
 */
const marks = new Map([
  ["pending", <Circle aria-hidden className="scale-75 text-muted-foreground" />],
  ["in_progress", <Spinner />],
  ["completed", <Check aria-hidden className="text-success" />],
]);

/**
 * With a mark the words for the status are left to screen readers; without one they are visible,
 * by their label or else as the raw status. A running task shows its activeForm if it has one.
 */
function TaskRow({ task: { subject, status, activeForm } }: { task: TaskListEntry }) {
  const mark = marks.get(status);
  const look = status === "completed" ? "text-muted-foreground line-through" : mark ? "" : "text-muted-foreground";
  return (
    <li data-status={status} className="flex items-start gap-2 py-0.5">
      <span className="flex h-lh w-4 shrink-0 items-center *:size-4">{mark}</span>
      <span className={`min-w-0 wrap-anywhere ${look}`}>{(status === "in_progress" && activeForm) || subject}</span>
      <span className={mark ? "sr-only" : "shrink-0 text-muted-foreground"}>
        （{taskStatuses.get(status)?.label ?? status}）
      </span>
    </li>
  );
}
