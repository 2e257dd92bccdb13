/*
 * Shows one week with its neighbours to the left and right, in a strip three panes wide. Scrolling
 * sideways snaps to a pane, settle reports that pane's week through `onWeek`, and once `weekStart`
 * changes a layout effect puts the strip back on its middle. A drag in the middle pane becomes a
 * call of `onCreate`, and its span stays drawn until `isCreating` falls back to false. The heads
 * and the hours scroll in separate boxes, so the sideways position of the hours is copied to the
 * heads.
 */
import { addDays, minutesInto, timeOfDay } from "@riziro/shared/calendar-day";
import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { startTransition, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { minuteAtom } from "../../../state/planning/today";
import { useItemCard } from "./item-card";
import { useDragToCreate } from "./use-drag-to-create";
import { buildWeekModel } from "./week-model";
import { HOUR_HEIGHT, hours, WeekAllDayRow, WeekDayHeader, WeekTimeGrid } from "./week-pane";

/** With the whole of its label. */
const FIRST_SHOWN_HOUR = 7.75;

interface WeekViewProps {
  weekStart: number;
  today: number;
  events: readonly PlanningCalendarEvent[];
  todos: readonly PlanningTodo[];
  automations: readonly Automation[];
  onWeek(weekStart: number): void;
  onCreate(start: number, end: number): void;
  /** The new event has been made, or not: the span that was dragged is let go. */
  isCreating: boolean;
  onSelectEvent(id: string): void;
  onSelectTodo(id: string): void;
}

/** The week, and those before and after it beside it, to be pushed into view. */
export function CalendarWeekView(props: WeekViewProps) {
  const { weekStart, today, events, todos, automations, onWeek, onCreate, isCreating, onSelectEvent, onSelectTodo } =
    props;
  const scroller = useRef<HTMLDivElement>(null);
  const heads = useRef<HTMLDivElement>(null);
  const room = useRef<HTMLDivElement>(null);
  const currentMinute = minutesInto(today, useAtomValue(minuteAtom));
  // Keeps the minute of the first render, so the first scroll position has a fixed basis and
  // doesn't follow the clock.
  const startMinute = useRef(currentMinute);
  // The panes are keyed by the start of their week, so going one week on lets React keep two of
  // the three and build only the new one.
  const weeks = useMemo(
    () => [-7, 0, 7].map((offset) => buildWeekModel(addDays(weekStart, offset), events, todos, automations)),
    [weekStart, events, todos, automations],
  );
  const { anchorOf, panel } = useItemCard();
  // The weeks beside it can wait until this one stands there.
  const [areOthersDrawn, setAreOthersDrawn] = useState(false);
  // Happens once for each mount: after a later change of week the neighbours are drawn straight
  // away. As a transition it gives way to more urgent updates.
  useEffect(() => {
    const timer = setTimeout(() => startTransition(() => setAreOthersDrawn(true)), 150);
    return () => clearTimeout(timer);
  }, []);
  // The hook knows only minutes within a day; they become timestamps here.
  const drag = useDragToCreate(HOUR_HEIGHT, ({ day, startMinute, endMinute }) => {
    onCreate(timeOfDay(day, startMinute), timeOfDay(day, endMinute));
  });
  const { clear } = drag;
  const wasCreating = useRef(false);
  // Only the step from true to false clears. `clear` is a new function at each render, so this
  // effect runs after each one, and without the ref it would wipe out a selection while it is
  // being dragged.
  useEffect(() => {
    if (wasCreating.current && !isCreating) clear();
    wasCreating.current = isCreating;
  }, [isCreating, clear]);

  // The chosen week is always the pane in the middle.
  useLayoutEffect(() => {
    // The strip is three times as wide as its box, so one clientWidth is where the middle pane
    // begins. Jumping without animation before the paint hides the swap of weeks, and the observer
    // does the same after a change of width.
    const panes = scroller.current!;
    const centre = () => panes.scrollTo({ left: panes.clientWidth, behavior: "instant" });
    centre();
    const sizes = new ResizeObserver(centre);
    sizes.observe(panes);
    return () => sizes.disconnect();
  }, [weekStart]);
  useLayoutEffect(() => {
    const { current: hoursInView } = room;
    const top = FIRST_SHOWN_HOUR * HOUR_HEIGHT;
    const now = (startMinute.current / 60) * HOUR_HEIGHT;
    // In a box 600 pixels high, 10:00 lies at 480, between 372 and 924, so the view opens at 372,
    // a little before 8:00. 21:00 lies at 1008, out of that range, so the view opens at 808, with
    // the present a third of the way down.
    const isNowInView = now > top && now < top + hoursInView!.clientHeight - HOUR_HEIGHT;
    // Early in the night the result is negative, which the browser takes as 0.
    hoursInView!.scrollTop = isNowInView ? top : now - hoursInView!.clientHeight / 3;
  }, []);

  function settle(): void {
    const { scrollLeft, clientWidth } = scroller.current!;
    // With a width of 700, a scrollLeft of 1400 is pane 2, the week after. Moving back to the
    // middle can end a scroll too, but gives pane 1 and so reports nothing. A width of 0 makes
    // this NaN, which the check below keeps away from the lookup.
    const pane = Math.round(scrollLeft / clientWidth);
    if (clientWidth > 0 && pane !== 1) onWeek(weeks[pane]!.weekStart);
  }
  const deeds = { anchorOf, onSelectEvent, onSelectTodo };
  /** Only the week in the middle can be used. */
  const pane = (place: number) => ({
    "aria-hidden": place !== 1,
    inert: place !== 1,
    className: "w-1/3 shrink-0 snap-start border-l border-border",
  });
  // The row of heads and the hours both reserve room for a scrollbar, so their columns stay in
  // line whether or not one is shown.
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-lg border border-border">
      <div className="flex shrink-0 overflow-y-auto [scrollbar-gutter:stable]">
        <span
          aria-hidden
          className="w-12 shrink-0 self-end border-b border-border pr-2 text-right text-caption text-muted-foreground"
        >
          全天
        </span>
        <div ref={heads} className="min-w-0 flex-1 overflow-hidden">
          <div className="flex w-[300%]">
            {weeks.map((week, place) => (
              <div key={week.weekStart} {...pane(place)}>
                <WeekDayHeader week={week} today={today} />
                <WeekAllDayRow week={week} {...deeds} />
              </div>
            ))}
          </div>
        </div>
      </div>
      <div ref={room} className="flex min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <div aria-hidden className="w-12 shrink-0 text-right text-caption text-muted-foreground">
          {hours.map((hour) => (
            <span key={hour} className="block pr-2 tabular-nums" style={{ height: HOUR_HEIGHT }}>
              {hour > 0 && <span className="relative -top-2.5">{hour}:00</span>}
            </span>
          ))}
        </div>
        <div
          ref={scroller}
          onScroll={({ currentTarget }) => (heads.current!.scrollLeft = currentTarget.scrollLeft)}
          onScrollEnd={settle}
          className="h-fit min-w-0 flex-1 snap-x snap-mandatory scrollbar-none overflow-x-auto overflow-y-hidden"
        >
          <div className="flex w-[300%]">
            {weeks.map((week, place) => (
              <section key={week.weekStart} aria-label="周历" {...pane(place)}>
                <WeekTimeGrid
                  week={week}
                  today={today}
                  currentMinute={currentMinute}
                  {...deeds}
                  isDrawn={place === 1 || areOthersDrawn}
                  drag={place === 1 ? drag : undefined}
                />
              </section>
            ))}
          </div>
        </div>
      </div>
      {panel}
    </div>
  );
}
