/** Which things stand on which day. A day is named by its midnight. */
import { addDays, startOfDay } from "@riziro/shared/calendar-day";
import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";

export const MOMENT_MS = 30 * 60_000;
const LONGEST_DAY_MS = 25 * 60 * 60_000;

/** An event without an end takes its whole day, or else is a moment and gets the room of a short one. */
export function endOf({ startAt, endAt, allDay }: Pick<PlanningCalendarEvent, "startAt" | "endAt" | "allDay">): number {
  if (endAt !== undefined && endAt > startAt) return endAt;
  return allDay ? addDays(startOfDay(startAt), 1) : startAt + MOMENT_MS;
}

/** The days that an event touches, within the given ones. */
function daysOf(event: PlanningCalendarEvent, firstDay: number, lastDay: number): number[] {
  const days: number[] = [];
  const end = endOf(event);
  for (let day = Math.max(startOfDay(event.startAt), firstDay); day <= lastDay && day < end; day = addDays(day, 1)) {
    days.push(day);
  }
  return days;
}

export interface DayContents {
  events: PlanningCalendarEvent[];
  todos: PlanningTodo[];
}

/** Only days with something on them. */
export function contentsByDay(
  events: readonly PlanningCalendarEvent[],
  todos: readonly PlanningTodo[],
  firstDay: number,
  lastDay: number,
): ReadonlyMap<number, DayContents> {
  const days = new Map<number, DayContents>();
  const on = (day: number) => {
    const contents = days.get(day) ?? { events: [], todos: [] };
    days.set(day, contents);
    return contents;
  };
  // Most events of a full calendar lie elsewhere, and to ask for the day of each takes long.
  const end = addDays(lastDay, 1);
  for (const event of events) {
    if (event.startAt >= end || Math.max(event.endAt ?? 0, event.startAt + LONGEST_DAY_MS) < firstDay) continue;
    for (const day of daysOf(event, firstDay, lastDay)) on(day).events.push(event);
  }
  for (const todo of todos) {
    const day = todo.dueAt === undefined ? -1 : startOfDay(todo.dueAt);
    if (day >= firstDay && day <= lastDay) on(day).todos.push(todo);
  }
  return days;
}

/** The Sunday with which its week begins. */
export const startOfWeek = (time: number) => addDays(startOfDay(time), -new Date(time).getDay());
