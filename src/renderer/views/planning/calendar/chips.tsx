import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { CalendarDays, CheckSquare } from "lucide-react";
import type { CSSProperties, ReactNode } from "react";
import { Badge } from "../../../ui/badge";
import { useHoverPanel } from "../../../ui/hover-panel";
import { clockTime, isWholeDay, monthDayTime } from "../plan-date";
import { priorityLabel } from "../todos/todo-marks";
import { endOf } from "./calendar-days";

const HOVER_DELAY_MS = 250;

interface ChipProps {
  className?: string;
  style?: CSSProperties;
  onSelect(id: string): void;
}

const chip =
  "flex min-h-5 w-full min-w-0 items-center gap-1 overflow-hidden rounded-xs px-1.5 text-left text-caption transition-[filter] hover:brightness-110 [&>svg]:size-3 [&>svg]:shrink-0";

export function EventCalendarChip({
  event,
  className = "",
  style,
  onSelect,
  children,
}: ChipProps & { event: PlanningCalendarEvent; children?: ReactNode }) {
  const { title, group } = event;
  const { anchor, panel } = useHoverPanel(
    { label: title, side: "right", openDelayMs: HOVER_DELAY_MS, isPassive: true },
    <EventCard event={event} />,
  );
  return (
    <>
      <button
        {...anchor}
        type="button"
        data-calendar-item
        onClick={(click) => {
          click.stopPropagation();
          onSelect(event.id);
        }}
        style={{ ...style, ...(group?.color && { backgroundColor: group.color, color: "white" }) }}
        className={`${chip} bg-primary text-primary-foreground ${className}`}
      >
        {children ?? (
          <>
            <CalendarDays aria-hidden />
            <span className="truncate">{title}</span>
          </>
        )}
      </button>
      {panel}
    </>
  );
}

export function TodoCalendarChip({ todo, className = "", style, onSelect }: ChipProps & { todo: PlanningTodo }) {
  const { title } = todo;
  const { anchor, panel } = useHoverPanel(
    { label: title, side: "right", openDelayMs: HOVER_DELAY_MS, isPassive: true },
    <TodoCard todo={todo} />,
  );
  return (
    <>
      <button
        {...anchor}
        type="button"
        data-calendar-item
        onClick={(click) => {
          click.stopPropagation();
          onSelect(todo.id);
        }}
        style={style}
        className={`${chip} ${todo.status === "completed" ? "bg-muted text-muted-foreground line-through" : "bg-warning-soft text-warning"} ${className}`}
      >
        <CheckSquare aria-hidden />
        <span className="truncate">{title}</span>
      </button>
      {panel}
    </>
  );
}

function EventCard({ event }: { event: PlanningCalendarEvent }) {
  const { title, notes, allDay, startAt, group, tags } = event;
  const time = allDay ? "全天" : `${monthDayTime(startAt)} – ${clockTime(endOf(event))}`;
  return <Card {...{ title, notes, tags }} facts={[time, group?.name]} />;
}

function TodoCard({ todo }: { todo: PlanningTodo }) {
  const { title, notes, priority, dueAt = 0, group, tags } = todo;
  const plan = !isWholeDay(dueAt) && `计划 ${monthDayTime(dueAt)}`;
  return <Card {...{ title, notes, tags }} facts={[priorityLabel(priority), plan, group?.name]} />;
}

interface CardProps {
  title: string;
  notes: string | undefined;
  facts: readonly (string | false | undefined)[];
  tags: readonly { id: string; name: string }[];
}

function Card({ title, notes, facts, tags }: CardProps) {
  return (
    <div className="flex w-64 flex-col gap-1.5 p-3 text-control">
      <strong className="font-medium wrap-anywhere">{title}</strong>
      {notes && <p className="line-clamp-3 text-caption whitespace-pre-wrap text-muted-foreground">{notes}</p>}
      <p className="text-caption text-muted-foreground">{facts.filter(Boolean).join(" · ")}</p>
      {tags.length > 0 && (
        <p className="flex flex-wrap gap-1">
          {tags.map(({ id, name }) => (
            <Badge key={id}>#{name}</Badge>
          ))}
        </p>
      )}
    </div>
  );
}
