import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { memo, useMemo, useState } from "react";
import { daysOfMonth, weekdayNames } from "../../../ui/month-days";
import { AutomationCalendarChip } from "./automation-chip";
import { automationsByDay, type AutomationDay } from "./automation-days";
import { contentsByDay, type DayContents } from "./calendar-days";
import { EventCalendarChip, TodoCalendarChip } from "./chips";

/** A day that holds more than anybody can read there says how many there are. */
const MOST_CHIPS = 30;
/** More than these no cell shows before somebody turns to it. */
const CHIPS_IN_VIEW = 9;

interface CalendarMonthGridProps {
  /** Any time of the month. */
  month: number;
  today: number;
  events: readonly PlanningCalendarEvent[];
  todos: readonly PlanningTodo[];
  automations: readonly Automation[];
  onSelectEvent(id: string): void;
  onSelectTodo(id: string): void;
  onOpenDay(day: number): void;
}

export function CalendarMonthGrid({ month, today, events, todos, automations, ...deeds }: CalendarMonthGridProps) {
  const { cells, firstDay, lastDay } = useMemo(() => daysOfMonth(month), [month]);
  const contents = useMemo(() => contentsByDay(events, todos, firstDay, lastDay), [events, todos, firstDay, lastDay]);
  const runs = useMemo(() => automationsByDay(automations, firstDay, lastDay), [automations, firstDay, lastDay]);
  return (
    <div role="grid" aria-label="月历" className="flex min-h-0 flex-1 flex-col rounded-lg border border-border">
      <div role="row" className="grid shrink-0 grid-cols-7 border-b border-border text-caption text-muted-foreground">
        {weekdayNames.map((name) => (
          <span key={name} role="columnheader" className="px-2 py-1.5 text-right">
            {name}
          </span>
        ))}
      </div>
      <div
        className="grid min-h-0 flex-1 grid-cols-7"
        style={{ gridTemplateRows: `repeat(${cells.length / 7}, minmax(0, 1fr))` }}
      >
        {cells.map((day, place) =>
          day === null ? (
            <span key={place} className="border-r border-b border-border bg-foreground/2 nth-[7n]:border-r-0" />
          ) : (
            <DayCell
              key={day}
              day={day}
              isToday={day === today}
              contents={contents.get(day)}
              runs={runs.get(day)}
              {...deeds}
            />
          ),
        )}
      </div>
    </div>
  );
}

interface DayCellProps extends Pick<CalendarMonthGridProps, "onSelectEvent" | "onSelectTodo" | "onOpenDay"> {
  day: number;
  isToday: boolean;
  contents: DayContents | undefined;
  runs: readonly AutomationDay[] | undefined;
}

const DayCell = memo(function DayCell({
  day,
  isToday,
  contents,
  runs,
  onSelectEvent,
  onSelectTodo,
  onOpenDay,
}: DayCellProps) {
  const { events = [], todos = [] } = contents ?? {};
  const [isLookedAt, setIsLookedAt] = useState(false);
  const most = isLookedAt ? MOST_CHIPS : CHIPS_IN_VIEW;
  const hidden = [events, todos, runs ?? []].reduce((sum, { length }) => sum + Math.max(length - MOST_CHIPS, 0), 0);
  const shownEvents = events.slice(0, most);
  const shownTodos = todos.slice(0, isLookedAt ? most : most - shownEvents.length);
  const shownRuns = runs?.slice(0, isLookedAt ? most : most - shownEvents.length - shownTodos.length);
  return (
    <div
      role="gridcell"
      aria-current={isToday ? "date" : undefined}
      onDoubleClick={() => onOpenDay(day)}
      onPointerEnter={() => setIsLookedAt(true)}
      onFocus={() => setIsLookedAt(true)}
      className="flex min-h-0 min-w-0 flex-col gap-px border-r border-b border-border p-1 nth-[7n]:border-r-0"
    >
      <span
        className={`mb-px grid h-5 min-w-5 shrink-0 place-items-center self-end rounded-full px-1 text-caption tabular-nums ${
          isToday ? "bg-primary text-primary-foreground" : "text-muted-foreground"
        }`}
      >
        {new Date(day).getDate()}
      </span>
      <div className="flex min-h-0 flex-1 scrollbar-none flex-col gap-px overflow-y-auto">
        {shownEvents.map((event) => (
          <EventCalendarChip key={event.id} event={event} onSelect={onSelectEvent} className="shrink-0" />
        ))}
        {shownTodos.map((todo) => (
          <TodoCalendarChip key={todo.id} todo={todo} onSelect={onSelectTodo} className="shrink-0" />
        ))}
        {shownRuns?.map(({ automation, times }) => (
          <AutomationCalendarChip
            key={automation.id}
            automation={automation}
            count={times.length}
            className="shrink-0"
          />
        ))}
        {isLookedAt && hidden > 0 && <span className="px-1 text-caption text-muted-foreground">还有 {hidden} 项</span>}
      </div>
    </div>
  );
});
