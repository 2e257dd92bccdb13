import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { addDays } from "../../../state/planning/today";
import { isWholeDay } from "../plan-date";
import { automationsByDay } from "./automation-days";
import { contentsByDay, endOf, MOMENT_MS } from "./calendar-days";
import { layoutTimedLanes, type Timed, type TimedSegment } from "./timed-lanes";

export type TimedItem = Timed & { id: string } & (
    | { kind: "event"; event: PlanningCalendarEvent }
    | { kind: "todo"; todo: PlanningTodo }
    | { kind: "automation"; automation: Automation; count: number }
  );

/** Of one that runs more often there is one block for the whole day. */
const MOST_RUNS = 6;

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
        ...(runs.get(day) ?? []).flatMap(({ automation, times }): TimedItem[] => {
          const blocks =
            times.length > MOST_RUNS
              ? [{ startAt: times[0]!, count: times.length }]
              : times.map((startAt) => ({ startAt, count: 1 }));
          return blocks.map(({ startAt, count }) => ({
            ...{
              kind: "automation",
              id: `${automation.id}@${startAt}`,
              startAt,
              endAt: startAt + MOMENT_MS,
              automation,
              count,
            },
          }));
        }),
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
