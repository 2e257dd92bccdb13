/**
 * What a calendar day is. Its name is the moment with which it begins. That is no time of day, since the clocks of some
 * places skip midnight, or show it twice. A day lasts as long as its clocks say, so days and times of day are counted by the
 * calendar, and never as so many milliseconds.
 */
const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;

export const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** What is planned for the beginning of a day is planned for that day, at no time of it. */
export const isWholeDay = (time: number): boolean => startOfDay(time) === time;

export const addDays = (day: number, count: number): number => timeOfDay(day, count * DAY_MINUTES);

/** When clocks show so many minutes after midnight of this day. Below 0, or from 1440 on, that is on another day. */
export function timeOfDay(day: number, minutes: number): number {
  const date = new Date(day);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate(), 0, 0, 0, minutes * MINUTE_MS).getTime();
}

/** What clocks show at `time`, in minutes after midnight of this day. */
export function minutesInto(day: number, time: number): number {
  const date = new Date(time);
  const ofItsDay = date.getHours() * 60 + date.getMinutes() + (date.getSeconds() + date.getMilliseconds() / 1000) / 60;
  return daysBetween(day, time) * DAY_MINUTES + ofItsDay;
}

export const daysBetween = (time: number, later: number): number =>
  (dateOf(later) - dateOf(time)) / (DAY_MINUTES * MINUTE_MS);

/** As a number in which all days have the same length. */
function dateOf(time: number): number {
  const date = new Date(time);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
}
