/*
 * Shows a day as a button and opens a month from which another can be chosen. The popover's
 * content is built anew at each opening, so the month starts from the chosen day, or from today
 * when there is none. Inside, one state, current, decides which month is drawn, which day Tab
 * reaches and where the arrows start; moving it chooses nothing. A press on a day closes the
 * popover and hands the day to the caller.
 */
import { addDays, startOfDay } from "@riziro/shared/calendar-day";
import { CalendarDays, ChevronLeft, ChevronRight } from "lucide-react";
import { Popover } from "radix-ui";
import { useState, type KeyboardEvent } from "react";
import { dateText } from "../lib/date-text";
import { leaveEscapeToText } from "./escape-key";
import { fieldBox } from "./field-box";
import { floatingSurface } from "./floating";
import { IconButton } from "./icon-button";
import { addMonths, dayInMonth, daysOfMonth, nameOfDay, weekdayNames } from "./month-days";

const monthText = dateText({ year: "numeric", month: "long" });

interface DateFieldProps {
  "aria-label": string;
  /** Any time of the day. */
  value: number | undefined;
  placeholder?: string;
  /** Gets the day's midnight. */
  onChange(day: number): void;
}

/** One day, chosen from a month. */
export function DateField({ value, placeholder = "选择日期", onChange, ...props }: DateFieldProps) {
  const [isOpen, setIsOpen] = useState(false);
  const text = value === undefined ? placeholder : nameOfDay(value);
  return (
    <Popover.Root open={isOpen} onOpenChange={setIsOpen}>
      <Popover.Trigger
        aria-label={`${props["aria-label"]}：${text}`}
        className={fieldBox({ lines: "one", isChoice: true })}
      >
        <CalendarDays aria-hidden className="size-4 shrink-0 text-muted-foreground" />
        <span className={`min-w-0 flex-1 truncate tabular-nums ${value === undefined ? "text-muted-foreground" : ""}`}>
          {text}
        </span>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          aria-label={props["aria-label"]}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          onOpenAutoFocus={(event) => {
            // Without this the first focus would go to the button for the previous month, which
            // comes first in the content. The day with tabindex 0 is the one that current names.
            const day = (event.target as HTMLElement).querySelector<HTMLElement>("[data-day][tabindex='0']");
            if (!day) return;
            event.preventDefault();
            day.focus();
          }}
          onEscapeKeyDown={leaveEscapeToText}
          className={`${floatingSurface} p-2`}
        >
          <MonthOfDays
            chosen={value === undefined ? undefined : startOfDay(value)}
            onChoose={(day) => {
              setIsOpen(false);
              onChange(day);
            }}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * Cuts the cells into rows of seven: 35 cells give 5 rows, and the row at place 1 is slice(7, 14).
 * The number of cells must be a multiple of 7, since Array.from drops the fraction of a length and
 * the cells beyond the last full row would be missing.
 */
const weeksOf = <Cell,>(cells: readonly Cell[]) =>
  Array.from({ length: cells.length / 7 }, (_, week) => cells.slice(week * 7, week * 7 + 7));

function MonthOfDays({ chosen, onChoose }: { chosen: number | undefined; onChoose(day: number): void }) {
  // Read once, so the mark for today stays put while the month is open, even past midnight.
  const [today] = useState(() => startOfDay(Date.now()));
  /** What the arrow keys have reached. */
  const [current, setCurrent] = useState(chosen ?? today);
  const { cells } = daysOfMonth(current);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    // None of the steps is 0, so a falsy result means another key. Seven days back keeps the
    // weekday: from 3 March, ArrowUp goes to 24 February in a common year, and the month drawn
    // follows.
    const steps = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }[event.key];
    const next = steps
      ? addDays(current, steps)
      : { PageUp: dayInMonth(current, -1), PageDown: dayInMonth(current, 1) }[event.key];
    // Tab, Enter and other keys keep their usual effect; Enter on a day presses it.
    if (next === undefined) return;
    event.preventDefault();
    // Kept now, for currentTarget is emptied once the event has been handled, before the frame
    // below comes.
    const grid = event.currentTarget;
    setCurrent(next);
    // Waits until the new state is drawn. Focusing at once would find the day that still has
    // tabindex 0 from before.
    requestAnimationFrame(() => grid.querySelector<HTMLElement>("[tabindex='0']")?.focus());
  }
  return (
    <div className="flex flex-col gap-1">
      <header className="flex items-center justify-between">
        <IconButton
          label="上个月"
          size="small"
          icon={<ChevronLeft />}
          onClick={() => setCurrent(addMonths(current, -1))}
        />
        <span aria-live="polite" className="text-control font-medium tabular-nums">
          {monthText(current)}
        </span>
        <IconButton
          label="下个月"
          size="small"
          icon={<ChevronRight />}
          onClick={() => setCurrent(addMonths(current, 1))}
        />
      </header>
      {/* Screen readers leave the arrows to a grid, and would keep them among buttons. */}
      <div
        role="grid"
        aria-label={monthText(current)}
        onKeyDown={onKeyDown}
        className="grid grid-cols-7 text-center text-caption"
      >
        {weekdayNames.map((name) => (
          <span key={name} aria-hidden className="size-8 leading-8 text-muted-foreground">
            {name}
          </span>
        ))}
        {weeksOf(cells).map((week, place) => (
          <div key={place} role="row" className="contents">
            {week.map((day, weekday) =>
              day === null ? (
                <span key={weekday} />
              ) : (
                <button
                  key={weekday}
                  type="button"
                  role="gridcell"
                  data-day={day}
                  aria-label={nameOfDay(day)}
                  aria-selected={day === chosen}
                  aria-current={day === today ? "date" : undefined}
                  tabIndex={day === startOfDay(current) ? 0 : -1}
                  onClick={() => onChoose(day)}
                  className="size-8 rounded-md tabular-nums transition-colors hover:bg-hover aria-selected:bg-primary! aria-selected:text-primary-foreground! aria-[current=date]:font-semibold aria-[current=date]:text-primary"
                >
                  <span aria-hidden>{new Date(day).getDate()}</span>
                </button>
              ),
            )}
          </div>
        ))}
      </div>
    </div>
  );
}
