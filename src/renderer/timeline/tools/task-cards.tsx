/*
 * Draws parsed tasks as cards: a list headed by the count of completed ones over the total, or one
 * task with its description and related ids. Both views draw a task through the same line
 * component, which takes label and tone from the shared status table; nothing here keeps state.
 */
import { Badge } from "../../ui/badge";
import { cardPadding } from "./plain-output";
import { taskStatuses, type ListedTask } from "./task-results";

function TaskLine({ task: { id, subject, status } }: { task: ListedTask }) {
  // A status that the table lacks shows as its raw text without a tone, and an empty one shows no
  // badge.
  const { label = status, tone } = taskStatuses.get(status) ?? {};
  return (
    <p className="flex items-start gap-2">
      {id && <span className="text-muted-foreground tabular-nums">#{id}</span>}
      <span
        className={`min-w-0 flex-1 wrap-anywhere ${status === "completed" ? "text-muted-foreground line-through" : ""}`}
      >
        {subject || "任务详情"}
      </span>
      {status && <Badge tone={tone}>{label}</Badge>}
    </p>
  );
}

export function TaskListView({ tasks }: { tasks: readonly ListedTask[] }) {
  return (
    <section className={`${cardPadding} flex flex-col gap-1.5 text-control`}>
      <p className="text-caption text-muted-foreground tabular-nums">
        任务状态 {tasks.filter(({ status }) => status === "completed").length}/{tasks.length}
      </p>
      {tasks.map((task, index) => (
        <TaskLine key={index} task={task} />
      ))}
    </section>
  );
}

export function TaskDetailView({ task }: { task: ListedTask }) {
  // Missing blocks count as none. The fallback sentence appears when there is neither a
  // description nor a block, so a task with blocks alone shows just those.
  const { description, blocks = [] } = task;
  return (
    <section className={`${cardPadding} flex flex-col gap-1.5 text-control`}>
      <TaskLine task={task} />
      {(description || blocks.length === 0) && (
        <p className="wrap-anywhere text-muted-foreground">{description || "没有更多任务详情"}</p>
      )}
      {blocks.length > 0 && (
        <p className="flex flex-wrap items-center gap-1.5 text-muted-foreground">
          关联块
          {blocks.map((id, index) => (
            <Badge key={index}>#{id}</Badge>
          ))}
        </p>
      )}
    </section>
  );
}
