/*
 * Draws the parts of one week: the header with its dates, the row of all-day things, and the grid
 * of hours. Blocks, the line of the current time and the drag selection all get their place
 * through heightOf, so they share one scale. WeekTimeGrid makes a column for each day, hangs the
 * drag handlers on it if it has been given any, and leaves the blocks to DaySegments. That
 * component is memoised, so a passing minute or a moving drag can leave the blocks alone as long
 * as their contents and callbacks stay the same.
 */
import { minutesInto } from "@riziro/shared/calendar-day";
import { memo, type CSSProperties } from "react";
import { dateText } from "../../../lib/date-text";
import { nameOfDay } from "../../../ui/month-days";
import { clockTime } from "../plan-date";
import { AutomationCalendarChip, edgesOn, EventCalendarChip, TodoCalendarChip } from "./chips";
import type { ItemAnchor } from "./item-card";
import type { TimedSegment } from "./timed-lanes";
import type { MinuteSelection, useDragToCreate } from "./use-drag-to-create";
import type { TimedItem, WeekDay, WeekModel } from "./week-model";

/**
 * In pixels. The week view takes its hour labels, its first scroll position and the scale of the
 * drag from here, so they fit the blocks only while all use this one value.
 */
export const HOUR_HEIGHT = 48;
/**
 * In pixels, worth 22.5 minutes. A shorter block is drawn past its real end to stay readable.
 */
const LEAST_HEIGHT = 18;
/** Of the text of an event. */
const LINE_HEIGHT = 14;
/** From here on there is room for a second line. */
const HEIGHT_WITH_TIME = 28;
/** A block that is longer than the window says again what it is. */
const NAME_EVERY = 6 * HOUR_HEIGHT;
export const hours = Array.from({ length: 24 }, (_, hour) => hour);
const weekday = dateText({ weekday: "short" });
const heightOf = (minutes: number) => (minutes / 60) * HOUR_HEIGHT;

interface WeekDeeds {
  anchorOf: ItemAnchor;
  onSelectEvent(id: string): void;
  onSelectTodo(id: string): void;
}

/**
 * Today's look hangs on aria-current, so taking the attribute away would remove the highlight too.
 */
export function WeekDayHeader({ week, today }: { week: WeekModel; today: number }) {
  return (
    <div className="grid grid-cols-7 text-caption">
      {week.days.map(({ day }) => (
        <span
          key={day}
          aria-current={day === today ? "date" : undefined}
          className="group flex items-center justify-center gap-1 py-1.5 text-muted-foreground aria-[current=date]:text-primary"
        >
          {weekday(day)}
          <strong className="grid h-6 min-w-6 place-items-center rounded-full px-1 text-body font-medium tabular-nums group-aria-[current=date]:bg-primary group-aria-[current=date]:text-primary-foreground">
            {new Date(day).getDate()}
          </strong>
        </span>
      ))}
    </div>
  );
}

/**
 * Its seven equal columns must match those of the header and the hours. The height is capped and
 * the rest scrolls, so a day full of such things can't push the hours out of view.
 */
export function WeekAllDayRow({ week, anchorOf, onSelectEvent, onSelectTodo }: WeekDeeds & { week: WeekModel }) {
  return (
    <div className="grid max-h-24 scrollbar-none grid-cols-7 overflow-y-auto border-y border-border">
      {week.days.map(({ day, allDayEvents, allDayTodos }) => (
        <div
          key={day}
          role="group"
          aria-label={nameOfDay(day)}
          className="flex min-h-6 min-w-0 flex-col gap-px border-l border-border py-0.5 first:border-l-0"
        >
          {allDayEvents.map((event) => (
            <EventCalendarChip
              key={event.id}
              event={event}
              anchorOf={anchorOf}
              onSelect={onSelectEvent}
              className={edgesOn(day, event)}
            />
          ))}
          {allDayTodos.map((todo) => (
            <TodoCalendarChip key={todo.id} todo={todo} anchorOf={anchorOf} onSelect={onSelectTodo} className="mx-1" />
          ))}
        </div>
      ))}
    </div>
  );
}

interface WeekTimeGridProps extends WeekDeeds {
  week: WeekModel;
  today: number;
  /** Since midnight. */
  currentMinute: number;
  /**
   * While false, the columns stand empty at their full height, so nothing shifts when the blocks
   * come.
   */
  isDrawn: boolean;
  /** Only in the pane that is in front. */
  drag: ReturnType<typeof useDragToCreate> | undefined;
}

export function WeekTimeGrid({ week, today, currentMinute, isDrawn, drag, ...deeds }: WeekTimeGridProps) {
  // The fixed height lets everything inside be placed by its minute alone. Vertical swipes by
  // touch are left to the browser, which sends a pointercancel when it starts to scroll, and that
  // ends the drag.
  return (
    <div className="grid grid-cols-7" style={{ height: 24 * HOUR_HEIGHT }}>
      {week.days.map((contents) => (
        <div
          key={contents.day}
          role="group"
          aria-label={nameOfDay(contents.day)}
          data-week-day={contents.day}
          {...drag?.handlers(contents.day)}
          className="relative min-w-0 touch-pan-y border-l border-border first:border-l-0 first:bg-background/50 last:bg-background/50"
          style={{
            backgroundImage: "linear-gradient(to top, hsl(var(--border)) 1px, transparent 1px)",
            backgroundSize: `100% ${HOUR_HEIGHT}px`,
          }}
        >
          {isDrawn && <DaySegments contents={contents} {...deeds} />}
          {drag?.selection?.day === contents.day && <SelectionBox selection={drag.selection} />}
          {contents.day === today && (
            <span
              aria-hidden
              className="pointer-events-none absolute inset-x-0 z-20 h-px bg-danger before:absolute before:-top-1 before:-left-1 before:size-2 before:rounded-full before:bg-danger"
              style={{ top: heightOf(currentMinute) }}
            />
          )}
        </div>
      ))}
    </div>
  );
}

const DaySegments = memo(function DaySegments({
  contents,
  anchorOf,
  onSelectEvent,
  onSelectTodo,
}: WeekDeeds & { contents: WeekDay }) {
  return contents.timedSegments.map((segment) => {
    // These are clipped to the day, so an event that began yesterday shows midnight as its start
    // in this column.
    const { item, start, end } = segment;
    const { style, height } = blockLayout(segment, contents.day);
    if (item.kind === "automation") {
      const { id, automations, count } = item;
      return (
        <AutomationCalendarChip
          key={id}
          automations={automations}
          count={count}
          anchorOf={anchorOf}
          style={style}
          className="absolute"
        />
      );
    }
    // Raised so that a neighbouring block stretched to the least height can't cover it. The
    // selection and the line of the current time lie higher still.
    if (item.kind === "todo") {
      return (
        <TodoCalendarChip
          key={item.id}
          todo={item.todo}
          anchorOf={anchorOf}
          onSelect={onSelectTodo}
          style={style}
          className="absolute z-10"
        />
      );
    }
    // An hour is 48 pixels, enough for 3 lines: one is kept for the time and 2 go to the title,
    // which gets at least one in a lower block. A block of 15 hours is 720 pixels high and repeats
    // its title twice, at 288 and 576; up to 6 hours there is no repeat. The repeats are hidden
    // from screen readers, which have the title already.
    return (
      <EventCalendarChip
        key={item.id}
        event={item.event}
        anchorOf={anchorOf}
        onSelect={onSelectEvent}
        style={style}
        className={`absolute overflow-hidden leading-3.5 ${height < HEIGHT_WITH_TIME ? "" : "items-start! py-px"}`}
      >
        <span className="flex min-w-0 flex-col">
          <strong
            className="line-clamp-(--lines) font-medium wrap-anywhere"
            style={{ "--lines": Math.max(Math.floor(height / LINE_HEIGHT) - 1, 1) } as CSSProperties}
          >
            {item.event.title}
          </strong>
          {height >= HEIGHT_WITH_TIME && (
            <span className="truncate tabular-nums">
              {clockTime(start)}–{clockTime(end)}
            </span>
          )}
        </span>
        {Array.from({ length: Math.ceil(height / NAME_EVERY) - 1 }, (_, place) => (
          <strong
            key={place}
            aria-hidden
            className="absolute inset-x-1.5 truncate font-medium @max-3xl:inset-x-1"
            style={{ top: (place + 1) * NAME_EVERY }}
          >
            {item.event.title}
          </strong>
        ))}
      </EventCalendarChip>
    );
  });
});

/**
 * Turns a segment's times into pixels from the top of its column, and its lane into a share of the
 * width. The height is returned by itself as well, since the caller decides from it how much text
 * fits.
 */
function blockLayout(
  { start, end, lane, laneCount }: TimedSegment<TimedItem>,
  day: number,
): { style: CSSProperties; height: number } {
  // The hours beside it are those of the clocks.
  const top = heightOf(minutesInto(day, start));
  // From minute 540 to 630 the block runs from 432 to 504 pixels, so it is 72 high. The end is
  // held to the bottom of the column first; the least height comes after that and wins over it.
  const height = Math.max(Math.min(heightOf(minutesInto(day, end)), 24 * HOUR_HEIGHT) - top, LEAST_HEIGHT);
  // Of three lanes each gets a third, and lane 1 begins at 33.3% plus 2 pixels. Taking 4 pixels
  // off the width and moving it by 2 leaves a gap of 4 between neighbours.
  const width = 100 / laneCount;
  return {
    height,
    style: { top, height, width: `calc(${width}% - 4px)`, left: `calc(${lane * width}% + 2px)` },
  };
}

/**
 * Works on plain minutes rather than a timestamp, so a selection down to the end of the day reads
 * 24:00 and not 00:00.
 */
const minuteText = (minute: number) =>
  `${String(Math.floor(minute / 60)).padStart(2, "0")}:${String(minute % 60).padStart(2, "0")}`;

/**
 * Lets the pointer through, so that pressing on an old selection still reaches the column and can
 * begin a new drag. The label waits for 30 minutes, which are 24 pixels; a step of 15 has only 12.
 */
function SelectionBox({ selection: { startMinute, endMinute } }: { selection: MinuteSelection }) {
  return (
    <div
      className="pointer-events-none absolute inset-x-0.5 z-20 overflow-hidden rounded-xs border border-primary bg-primary-soft px-1.5 text-caption text-primary opacity-90"
      style={{ top: heightOf(startMinute), height: heightOf(endMinute - startMinute) }}
    >
      {endMinute - startMinute >= 30 && `新建日程 · ${minuteText(startMinute)}–${minuteText(endMinute)}`}
    </div>
  );
}
