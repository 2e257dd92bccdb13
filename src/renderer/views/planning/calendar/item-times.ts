/** When a thing of the calendar is, in words: its place says so only to those who see it. */
import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { clockTime, isWholeDay, monthDay, monthDayTime } from "../plan-date";
import { endOf } from "./calendar-days";

export const eventTime = (event: PlanningCalendarEvent) =>
  event.allDay ? "全天" : `${monthDayTime(event.startAt)} – ${clockTime(endOf(event))}`;

export const todoTime = ({ dueAt = 0 }: PlanningTodo) =>
  `计划 ${isWholeDay(dueAt) ? monthDay(dueAt) : monthDayTime(dueAt)}`;
