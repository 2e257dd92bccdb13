import { dateText } from "../lib/date-text";
interface MonthDays {
  /** The midnights of its days; null before the first and after the last. Weeks begin on Sunday. */
  cells: readonly (number | null)[];
  firstDay: number;
  lastDay: number;
}

export function daysOfMonth(time: number): MonthDays {
  const date = new Date(time);
  const [year, month] = [date.getFullYear(), date.getMonth()];
  const offset = new Date(year, month, 1).getDay();
  const length = new Date(year, month + 1, 0).getDate();
  const cells = Array.from({ length: Math.ceil((offset + length) / 7) * 7 }, (_, place) => {
    const day = place - offset + 1;
    return day >= 1 && day <= length ? new Date(year, month, day).getTime() : null;
  });
  return { cells, firstDay: new Date(year, month, 1).getTime(), lastDay: new Date(year, month, length).getTime() };
}

export function addMonths(time: number, count: number): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth() + count, 1).getTime();
}

/** The same day of another month, or the last that it has. */
export function dayInMonth(day: number, count: number): number {
  const month = addMonths(day, count);
  const last = new Date(daysOfMonth(month).lastDay).getDate();
  return new Date(month).setDate(Math.min(new Date(day).getDate(), last));
}

const dayText = dateText({ year: "numeric", month: "long", day: "numeric", weekday: "short" });
/** Says all of it, where only its number is seen. */
export const nameOfDay = (day: number): string => dayText(day);

export const weekdayNames = ["日", "一", "二", "三", "四", "五", "六"];
