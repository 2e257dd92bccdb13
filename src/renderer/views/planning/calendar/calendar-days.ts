/** Which things stand on which day. A day is named by its midnight. */
import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { addDays, startOfDay } from "../../../state/planning/today";

/** An event without an end is a moment, and gets the room of a short one. */
export const MOMENT_MS = 30 * 60_000;

export const endOf = ({ startAt, endAt }: Pick<PlanningCalendarEvent, "startAt" | "endAt">) =>
  endAt === undefined || endAt <= startAt ? startAt + MOMENT_MS : endAt;

/** The days that an event touches, within the given ones. */
export function daysOf(event: PlanningCalendarEvent, firstDay: number, lastDay: number): number[] {
  const end = event.allDay && event.endAt === undefined ? addDays(startOfDay(event.startAt), 1) : endOf(event);
  const days: number[] = [];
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
  for (const event of events) for (const day of daysOf(event, firstDay, lastDay)) on(day).events.push(event);
  for (const todo of todos) {
    const day = todo.dueAt === undefined ? -1 : startOfDay(todo.dueAt);
    if (day >= firstDay && day <= lastDay) on(day).todos.push(todo);
  }
  return days;
}

/** The Sunday with which its week begins. */
export const startOfWeek = (time: number) => addDays(startOfDay(time), -new Date(time).getDay());
