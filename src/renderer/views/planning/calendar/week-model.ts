import { addDays, isWholeDay } from "@riziro/shared/calendar-day";
import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { automationsByDay, type AutomationDay } from "./automation-days";
import { contentsByDay, endOf, MOMENT_MS } from "./calendar-days";
import type { CalendarItem } from "./item-card";
import { layoutTimedLanes, type Timed, type TimedSegment } from "./timed-lanes";

export type TimedItem = Timed & { id: string } & CalendarItem;

/** Of one that runs more often there is one block for the whole day. */
const MOST_RUNS = 6;
/** When more than these begin together, one block stands for all of them, and leaves room for what else there is. */
const MOST_TOGETHER = 3;

export interface WeekDay {
  day: number;
  allDayEvents: readonly PlanningCalendarEvent[];
  allDayTodos: readonly PlanningTodo[];
  timedSegments: readonly TimedSegment<TimedItem>[];
}

export interface WeekModel {
  weekStart: number;
  days: readonly WeekDay[];
}

export function buildWeekModel(
  weekStart: number,
  events: readonly PlanningCalendarEvent[],
  todos: readonly PlanningTodo[],
  automations: readonly Automation[],
): WeekModel {
  const dates = Array.from({ length: 7 }, (_, count) => addDays(weekStart, count));
  // The seventh day itself is passed as the last one, not the midnight after it.
  const contents = contentsByDay(events, todos, weekStart, dates[6]!);
  const runs = automationsByDay(automations, weekStart, dates[6]!);
  return {
    weekStart,
    days: dates.map((day) => {
      const on = contents.get(day) ?? { events: [], todos: [] };
      const timed = [
        ...on.events
          .filter(({ allDay }) => !allDay)
          .map((event): TimedItem => ({
            kind: "event",
            id: event.id,
            startAt: event.startAt,
            endAt: endOf(event),
            event,
          })),
        ...on.todos.flatMap((todo): TimedItem[] => {
          const { dueAt = 0 } = todo;
          return isWholeDay(dueAt)
            ? []
            : [{ kind: "todo", id: todo.id, startAt: dueAt, endAt: dueAt + MOMENT_MS, todo }];
        }),
        ...automationItems(runs.get(day) ?? []),
      ];
      return {
        day,
        allDayEvents: on.events.filter(({ allDay }) => allDay),
        allDayTodos: on.todos.filter(({ dueAt = 0 }) => isWholeDay(dueAt)),
        timedSegments: layoutTimedLanes(timed, day),
      };
    }),
  };
}

function automationItems(runs: readonly AutomationDay[]): TimedItem[] {
  // The > is worked out first, and its result compared with isOften. Six runs in a day still count
  // as seldom, seven as often.
  const [often, seldom] = [true, false].map((isOften) =>
    runs.filter(({ times }) => times.length > MOST_RUNS === isOften),
  );
  // Grouped by the exact timestamp: runs that begin a second apart stay in separate groups.
  const moments = Map.groupBy(
    seldom!.flatMap(({ automation, times }) => times.map((startAt) => ({ automation, startAt }))),
    ({ startAt }) => startAt,
  );
  // A frequent automation stands at the first entry of `times` with the number of its runs, which
  // counts on `times` being in order. Of the others, three that begin at 9:00 give three blocks,
  // and four give a single one.
  return [
    ...often!.map(({ automation, times }) => automationItem([automation], times[0]!, times.length)),
    ...[...moments].flatMap(([startAt, blocks]) => {
      const together = blocks.map(({ automation }) => automation);
      return together.length > MOST_TOGETHER
        ? automationItem(together, startAt)
        : together.map((automation) => automationItem([automation], startAt));
    }),
  ];
}

/**
 * The id becomes a React key, and one automation may have several blocks in a day, so the start is
 * part of it. A shared block borrows the id of its first automation and keeps a count of 1.
 */
const automationItem = (automations: readonly Automation[], startAt: number, count = 1): TimedItem => ({
  kind: "automation",
  id: `${automations[0]!.id}@${startAt}`,
  automations,
  count,
  startAt,
  endAt: startAt + MOMENT_MS,
});
