/** When a thing of the calendar is, in words: its place says so only to those who see it. */
import { isWholeDay, startOfDay } from "@riziro/shared/calendar-day";
import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { clockTime, monthDay, monthDayTime } from "../plan-date";
import { endOf } from "./calendar-days";

export function eventSpan(event: PlanningCalendarEvent): string {
  const { startAt, allDay } = event;
  const end = endOf(event);
  const isOneDay = startOfDay(end - 1) === startOfDay(startAt);
  if (allDay) return isOneDay ? monthDay(startAt) : `${monthDay(startAt)} – ${monthDay(end - 1)}`;
  return `${monthDayTime(startAt)} – ${(isOneDay ? clockTime : monthDayTime)(end)}`;
}

/** Below its day, one of a whole day says only that. */
export function eventTime(event: PlanningCalendarEvent): string {
  const span = eventSpan(event);
  if (!event.allDay) return span;
  return span === monthDay(event.startAt) ? "全天" : `全天 ${span}`;
}

export const todoTime = ({ dueAt = 0 }: PlanningTodo) =>
  `计划 ${isWholeDay(dueAt) ? monthDay(dueAt) : monthDayTime(dueAt)}`;
