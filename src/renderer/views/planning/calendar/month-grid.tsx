import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { memo, useLayoutEffect, useMemo, useRef, useState } from "react";
import { daysOfMonth, nameOfDay, weekdayNames } from "../../../ui/month-days";
import { automationsByDay, type AutomationDay } from "./automation-days";
import { contentsByDay, type DayContents } from "./calendar-days";
import { AutomationCalendarChip, edgesOn, EventCalendarChip, TodoCalendarChip } from "./chips";
import { useItemCard, type ItemAnchor } from "./item-card";

/** A chip and the gap after it. */
const CHIP_HEIGHT = 21;
/** What a cell needs besides its chips. */
const CELL_FRAME = 32;

/** A month is mostly as high as the last one, and then drawn only once. */
let lastHeight = 0;

interface CalendarMonthGridProps {
  /** Any time of the month. */
  month: number;
  /**
   * Compared with the cells' days by ===, so it must be the very timestamp that daysOfMonth gives
   * for that day.
   */
  today: number;
  events: readonly PlanningCalendarEvent[];
  todos: readonly PlanningTodo[];
  automations: readonly Automation[];
  onSelectEvent(id: string): void;
  onSelectTodo(id: string): void;
  onOpenDay(day: number): void;
}

/**
 * `deeds` gathers the three callbacks for the cells. The memo on DayCell only helps while the
 * caller keeps passing the same functions.
 */
export function CalendarMonthGrid({ month, today, events, todos, automations, ...deeds }: CalendarMonthGridProps) {
  const { cells, firstDay, lastDay } = useMemo(() => daysOfMonth(month), [month]);
  // Memoised so that a render for a new height hands the cells the same entries as before, since
  // their memo compares props by identity.
  const contents = useMemo(() => contentsByDay(events, todos, firstDay, lastDay), [events, todos, firstDay, lastDay]);
  const runs = useMemo(() => automationsByDay(automations, firstDay, lastDay), [automations, firstDay, lastDay]);
  const { anchorOf, panel } = useItemCard();
  const body = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(lastHeight);
  // A layout effect measures before the browser paints, so a wrong starting height is put right
  // unseen. The observer follows later changes of size until the grid is unmounted.
  useLayoutEffect(() => {
    // Module variable and state are set together. When the height is the same as before, React has
    // nothing to draw anew.
    const measure = () => setHeight((lastHeight = body.current!.clientHeight));
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(body.current!);
    return () => sizes.disconnect();
  }, []);
  // Counts on `cells` holding whole weeks, with null in the places outside the month, because
  // repeat() in the grid template takes only an integer.
  const rows = cells.length / 7;
  // A body of 600 pixels with 5 rows gives 120 for each cell; less the frame that is 88, which
  // holds 4 chips. Before anything is measured the height is 0 and the sum negative, so it is
  // raised to 0.
  const room = Math.max(Math.floor((height / rows - CELL_FRAME) / CHIP_HEIGHT), 0);
  return (
    <div
      role="group"
      aria-label="月历"
      className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-lg border border-border"
    >
      <div aria-hidden className="grid shrink-0 grid-cols-7 border-b border-border text-caption text-muted-foreground">
        {weekdayNames.map((name) => (
          <span key={name} className="px-2 py-1.5 text-right">
            {name}
          </span>
        ))}
      </div>
      <div
        ref={body}
        className="grid min-h-0 flex-1 grid-cols-7"
        style={{ gridTemplateRows: `repeat(${rows}, minmax(0, 1fr))` }}
      >
        {cells.map((day, place) =>
          day === null ? (
            <span key={place} className={`${cell} bg-background`} />
          ) : (
            <DayCell
              key={day}
              day={day}
              isToday={day === today}
              contents={contents.get(day)}
              runs={runs.get(day)}
              room={room}
              anchorOf={anchorOf}
              {...deeds}
            />
          ),
        )}
      </div>
      {panel}
    </div>
  );
}

/**
 * Leaves out the right border in the last column and the bottom border in the last row, where the
 * frame of the grid already draws a line. The selectors count children, so every place, an empty
 * one too, must stay exactly one element.
 */
const cell = "border-border not-nth-[7n]:border-r not-nth-last-[-n+7]:border-b";

interface DayCellProps extends Pick<CalendarMonthGridProps, "onSelectEvent" | "onSelectTodo" | "onOpenDay"> {
  day: number;
  isToday: boolean;
  contents: DayContents | undefined;
  runs: readonly AutomationDay[] | undefined;
  /** So many chips are in sight without scrolling. */
  room: number;
  anchorOf: ItemAnchor;
}

const none: DayContents = { events: [], todos: [] };

const DayCell = memo(function DayCell(props: DayCellProps) {
  const { day, isToday, contents = none, runs = [], room, anchorOf, onSelectEvent, onSelectTodo, onOpenDay } = props;
  const { events, todos } = contents;
  // An automation counts once however often it runs that day. The total is compared with `room`,
  // not with `most`, so the number stays in sight after the hidden chips have been drawn.
  const count = events.length + todos.length + runs.length;
  /** The chips below are drawn when somebody turns to the day, who can then scroll to them. */
  const [isLookedAt, setIsLookedAt] = useState(false);
  const most = isLookedAt ? Infinity : room;
  // Never set back: a cell once visited keeps all its chips, and its scroll position with them.
  const look = () => setIsLookedAt(true);
  return (
    <div
      role="group"
      aria-label={nameOfDay(day)}
      aria-current={isToday ? "date" : undefined}
      onDoubleClick={() => onOpenDay(day)}
      onPointerEnter={look}
      onFocus={look}
      className={`${cell} flex min-h-0 min-w-0 flex-col pt-1 nth-[7n]:bg-background/50 nth-[7n+1]:bg-background/50`}
    >
      <div className="flex h-5 shrink-0 items-center justify-between px-1 text-caption text-muted-foreground tabular-nums">
        <span className="truncate pl-1">{count > room && `${count} 项`}</span>
        <span
          className={`grid h-5 min-w-5 shrink-0 place-items-center rounded-full px-1 ${isToday ? "bg-primary text-primary-foreground" : ""}`}
        >
          {new Date(day).getDate()}
        </span>
      </div>
      <div
        className={`mt-1 mb-0.5 flex min-h-0 flex-1 scrollbar-none flex-col gap-px ${isLookedAt ? "overflow-y-auto" : "overflow-hidden"}`}
      >
        {events.slice(0, most).map((event) => (
          <EventCalendarChip
            key={event.id}
            event={event}
            anchorOf={anchorOf}
            onSelect={onSelectEvent}
            className={edgesOn(day, event)}
          />
        ))}
        {todos.slice(0, Math.max(most - events.length, 0)).map((todo) => (
          <TodoCalendarChip key={todo.id} todo={todo} anchorOf={anchorOf} onSelect={onSelectTodo} className="mx-1" />
        ))}
        {runs.slice(0, Math.max(most - events.length - todos.length, 0)).map(({ automation, times }) => (
          <AutomationCalendarChip
            key={automation.id}
            automations={[automation]}
            count={times.length}
            anchorOf={anchorOf}
            className="mx-1"
          />
        ))}
      </div>
    </div>
  );
});
