/** How the planning centre writes dates. */
import { addDays, isWholeDay, startOfDay, timeOfDay } from "@riziro/shared/calendar-day";
import { dateText } from "../../lib/date-text";

export const clockTime = dateText({ hour: "2-digit", minute: "2-digit", hourCycle: "h23" });
const HALF_YEAR_MS = 183 * 24 * 60 * 60_000;
/** With the year where a day could be taken for that of another one: in December the 28th is yesterday, or in a year. */
function dayText(options: Intl.DateTimeFormatOptions): (time: number, now?: number) => string {
  const [near, far] = [dateText(options), dateText({ ...options, year: "numeric" })];
  return (time, now = Date.now()) => (Math.abs(time - now) < HALF_YEAR_MS ? near : far)(time);
}

export const monthDay = dayText({ month: "numeric", day: "numeric" });
export const monthDayTime = (time: number) => `${monthDay(time)} ${clockTime(time)}`;
/** Below each other these line up. */
export const runTime = dateText({
  month: "2-digit",
  day: "2-digit",
  hour: "2-digit",
  minute: "2-digit",
  hourCycle: "h23",
});
const monthDayWeekday = dayText({ month: "numeric", day: "numeric", weekday: "short" });
const fullDate = dateText({ year: "numeric", month: "numeric", day: "numeric" });
export const monthTitle = dateText({ year: "numeric", month: "long" });
/** A week can lie in two months, and in two years. */
export function weekTitle(weekStart: number): string {
  const [first, last] = [monthTitle(weekStart), monthTitle(addDays(weekStart, 6))];
  const year = first.slice(0, first.indexOf("年") + 1);
  return first === last ? first : `${first} – ${last.replace(year, "")}`;
}
const timeIn = (time: number, separator: string) => (isWholeDay(time) ? "" : separator + clockTime(time));

export const fullPlanDate = (dueAt: number) => fullDate(dueAt) + timeIn(dueAt, " ");

function nameOfDay(time: number, today: number): string | undefined {
  const day = startOfDay(time);
  return day === today ? "今天" : day === addDays(today, 1) ? "明天" : undefined;
}

export function formatPlanDateLabel(dueAt: number | undefined, today: number): string {
  if (dueAt === undefined) return "设置计划日期";
  return (nameOfDay(dueAt, today) ?? monthDayWeekday(dueAt, today)) + timeIn(dueAt, " · ");
}

export const shortPlanDate = (dueAt: number, today: number) =>
  (nameOfDay(dueAt, today) ?? monthDay(dueAt, today)) + timeIn(dueAt, " ");

/** A day is over when the next one begins. */
export const isOverdue = (dueAt: number, now: number) => (isWholeDay(dueAt) ? addDays(dueAt, 1) : dueAt) <= now;

/** `time` is written "HH:MM". */
export function atClockTime(day: number, time: string): number {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return timeOfDay(day, hour * 60 + minute);
}
