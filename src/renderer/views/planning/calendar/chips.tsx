import { addDays } from "@riziro/shared/calendar-day";
import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import type { CSSProperties, ReactNode } from "react";
import { endOf } from "./calendar-days";
import { formatAutomationScheduleLabel } from "../automations/schedule-text";
import type { ItemAnchor } from "./item-card";
import { eventTime, todoTime } from "./item-times";

/** Hundreds of them are drawn at once, so each is a single line. */
const icons = {
  todo: "M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2ZM8 12l3 3 5-6",
  automation: "M12 3a9 9 0 1 1 0 18 9 9 0 0 1 0-18ZM12 7v5l3 2",
};

const iconOf = (kind: keyof typeof icons) => (
  <svg aria-hidden viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth={2} strokeLinecap="round">
    <path d={icons[kind]} />
  </svg>
);
/**
 * Built once when the module loads; the chips reuse these two elements instead of making new ones
 * while rendering.
 */
const [todoIcon, automationIcon] = [iconOf("todo"), iconOf("automation")];

interface ChipProps {
  anchorOf: ItemAnchor;
  className?: string;
  style?: CSSProperties | undefined;
}

const chip =
  "flex min-h-5 min-w-0 shrink-0 items-center gap-1 rounded-xs px-1.5 text-left text-caption [&>svg]:size-3 [&>svg]:shrink-0 @max-3xl:px-1 @max-3xl:[&>svg]:hidden";
/**
 * For chips that react to a click. The automation chip uses the plain `chip`, so it does not light
 * up like a button.
 */
const button = `${chip} transition-[filter] hover:brightness-110`;

/** An event of several days reaches from one day into the next. */
export const edgesOn = (day: number, event: PlanningCalendarEvent) =>
  `${event.startAt < day ? "rounded-l-none" : "ml-1"} ${endOf(event) > addDays(day, 1) ? "rounded-r-none" : "mr-1"}`;

/** Events are most of what a month shows, and an element of their own for icon and text would double its cost. */
const titleAlone =
  "block h-5 min-w-0 shrink-0 truncate rounded-xs px-1.5 text-left text-caption leading-5 event-icon pl-5 transition-[filter] hover:brightness-110 @max-3xl:bg-none @max-3xl:pl-1";

interface EventChipProps extends ChipProps {
  event: PlanningCalendarEvent;
  onSelect(id: string): void;
  /** Instead of the title alone. */
  children?: ReactNode;
}

/**
 * Without `children` the title is the button's own text, and with them the chip becomes a flex row
 * that lays them out. The group's colour is spread after `style`, so it wins over a background
 * given by the caller; without a colour the theme's classes apply.
 */
export function EventCalendarChip({ event, anchorOf, className = "", style, onSelect, children }: EventChipProps) {
  const { title, group } = event;
  return (
    <button
      {...anchorOf({ kind: "event", event })}
      type="button"
      data-calendar-item
      aria-description={eventTime(event)}
      onClick={() => onSelect(event.id)}
      style={group?.color ? { ...style, backgroundColor: group.color, color: "white" } : style}
      className={`${children ? button : titleAlone} bg-primary text-primary-foreground ${className}`}
    >
      {children ?? title}
    </button>
  );
}

interface TodoChipProps extends ChipProps {
  todo: PlanningTodo;
  onSelect(id: string): void;
}

export function TodoCalendarChip({ todo, anchorOf, className = "", style, onSelect }: TodoChipProps) {
  const colours =
    todo.status === "completed" ? "bg-muted text-muted-foreground line-through" : "bg-warning-soft text-warning";
  return (
    <button
      {...anchorOf({ kind: "todo", todo })}
      type="button"
      data-calendar-item
      aria-description={todo.status === "completed" ? "已完成" : todoTime(todo)}
      onClick={() => onSelect(todo.id)}
      style={style}
      className={`${button} ${colours} ${className}`}
    >
      {todoIcon}
      <span className="truncate">{todo.title}</span>
    </button>
  );
}

interface AutomationChipProps extends ChipProps {
  automations: readonly Automation[];
  /** The runs that it stands for. */
  count: number;
}

/**
 * Stands for one automation or for several together. `automations` must not be empty, as the first
 * one is read without a check.
 */
export function AutomationCalendarChip({ automations, count, anchorOf, className = "", style }: AutomationChipProps) {
  // One automation shows its name and is described by its schedule; three show their number and
  // are described by their names. `count` is of runs, not of automations, so two automations with
  // five runs between them end in ×5.
  const name = automations.length > 1 ? `${automations.length} 个定时任务` : automations[0]!.name;
  return (
    <span
      {...anchorOf({ kind: "automation", automations, count })}
      data-calendar-item
      // Nothing happens on a click, but the keys reach what the pointer does: its card.
      tabIndex={0}
      role="note"
      aria-label={`定时任务 ${name}`}
      aria-description={automations
        .map((each) => (automations.length > 1 ? each.name : formatAutomationScheduleLabel(each)))
        .join("、")}
      style={style}
      className={`${chip} border border-violet bg-violet-soft text-violet ${className}`}
    >
      {automationIcon}
      <span className="truncate">{name}</span>
      {count > 1 && <span className="shrink-0 tabular-nums">×{count}</span>}
    </span>
  );
}
