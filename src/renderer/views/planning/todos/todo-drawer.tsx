import type { PlanningTodo } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { Bot, Check, MessageSquare, Pencil, RotateCcw, Trash2 } from "lucide-react";
import { useState, type ReactNode } from "react";
import { useVisitSession } from "../../../state";
import { calendarEventsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { todayAtom } from "../../../state/planning/today";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { eventSpan } from "../calendar/item-times";
import { fullPlanDate, shortPlanDate } from "../plan-date";
import { PlanningDrawer } from "../planning-drawer";
import { useLinkedSessions } from "./linked-sessions";
import type { useTodoDeeds } from "./todo-deeds";
import { TodoEditor } from "./todo-editor";
import { priorityLabel } from "./todo-marks";

interface TodoDetailDrawerProps {
  todo: PlanningTodo;
  /**
   * The result of one `useTodoDeeds` call made by the parent, so the busy state of `handOver`
   * belongs to that call and not to this drawer.
   */
  deeds: ReturnType<typeof useTodoDeeds>;
  onDelete(): void;
  /**
   * Also runs when a linked session is opened, not just when the drawer is dismissed.
   */
  onClose(): void;
}

export function TodoDetailDrawer({ todo, deeds, onDelete, onClose }: TodoDetailDrawerProps) {
  const [editedId, setEditedId] = useState<string | null>(null);
  // A notice may lead to another todo meanwhile. What is being written is for this one all the same.
  const edited = useAtomValue(todosAtom).find(({ id }) => id === editedId);
  const isDone = todo.status === "completed";
  const { notes, dueAt, group, tags, priority, reminders } = todo;
  const sessions = useLinkedSessions(todo);
  const today = useAtomValue(todayAtom);
  // The times at which pending reminders are due, a snooze taking the place of the first time.
  // With one set for 1000 and snoozed to 4000, and another for 3000, this is [4000, 3000]: the
  // figure counts 2 and names 3000, the earliest. `Math.min` of an empty list is Infinity, hence
  // the length check before a date is made of it.
  const waiting = reminders
    .filter(({ status }) => status === "pending")
    .map(({ triggerAt, snoozedUntil }) => snoozedUntil ?? triggerAt);
  return (
    <PlanningDrawer
      label="Todo 详情"
      onClose={onClose}
      footer={
        <>
          <Button icon={isDone ? <RotateCcw /> : <Check />} onClick={() => deeds.toggle(todo)}>
            {isDone ? "恢复" : "完成"}
          </Button>
          <Button icon={<Pencil />} onClick={() => setEditedId(todo.id)}>
            编辑
          </Button>
          {!isDone && (
            <Button icon={<Bot />} isBusy={deeds.handOver.isBusy} onClick={() => deeds.handOver.run(todo)}>
              交给 Agent
            </Button>
          )}
          <span className="flex-1" />
          <Button kind="quiet" tone="danger" icon={<Trash2 />} onClick={onDelete}>
            删除
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <h2 className="text-title font-semibold wrap-anywhere select-text">{todo.title}</h2>
        <div className="flex flex-wrap gap-1">
          <Badge>{priorityLabel(priority)}</Badge>
          {dueAt !== undefined && <Badge>计划 {fullPlanDate(dueAt)}</Badge>}
          {group && <Badge>{group.name}</Badge>}
          {tags.map(({ id, name }) => (
            <Badge key={id}>#{name}</Badge>
          ))}
        </div>
      </div>
      <section className="flex flex-col gap-1.5">
        <h3 className="text-caption text-muted-foreground">更多信息</h3>
        <p
          className={`text-body wrap-anywhere whitespace-pre-wrap select-text ${notes ? "" : "text-muted-foreground"}`}
        >
          {notes || "暂无更多信息"}
        </p>
      </section>
      <LinkedEvents todoId={todo.id} />
      <LinkedSessions sessions={sessions} onOpen={onClose} />
      <dl className="mt-auto grid grid-cols-2 gap-3 text-control">
        <Figure label="提醒" text={`${waiting.length} 条待处理`}>
          {waiting.length > 0 && `${shortPlanDate(Math.min(...waiting), today)} 提醒你`}
        </Figure>
        <Figure label="关联会话" text={`${sessions.length} 个`} />
      </dl>
      {edited && <TodoEditor todo={edited} onClose={() => setEditedId(null)} />}
    </PlanningDrawer>
  );
}

const Figure = ({ label, text, children }: { label: string; text: string; children?: ReactNode }) => (
  <div className="rounded-md bg-muted px-3 py-2 tabular-nums">
    <dt className="text-caption text-muted-foreground">{label}</dt>
    <dd>{text}</dd>
    {children && <dd className="text-caption text-muted-foreground">{children}</dd>}
  </div>
);

function LinkedSessions({ sessions, onOpen }: { sessions: readonly AgentSessionRecord[]; onOpen(): void }) {
  // Called before the early return, since React needs the same hooks in the same order whether or
  // not there are sessions.
  const visit = useVisitSession();
  if (sessions.length === 0) return null;
  return (
    <ul aria-label="关联会话" className="flex flex-col gap-px">
      {sessions.map(({ id, title }) => (
        <li key={id}>
          <button
            type="button"
            onClick={() => {
              onOpen();
              visit(id, title);
            }}
            className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-control transition-colors hover:bg-hover"
          >
            <MessageSquare aria-hidden className="size-4 shrink-0 text-muted-foreground" />
            <span className="min-w-0 flex-1 text-left one-line">{title}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

function LinkedEvents({ todoId }: { todoId: string }) {
  const events = useAtomValue(calendarEventsAtom).filter((event) => event.todoId === todoId);
  // The heading goes too when nothing is linked.
  if (events.length === 0) return null;
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className="text-caption text-muted-foreground">关联日程</h3>
      <ul className="flex flex-col gap-1 text-control">
        {events.map((event) => (
          <li key={event.id} className="wrap-anywhere">
            {event.title} <span className="text-muted-foreground">{eventSpan(event)}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
