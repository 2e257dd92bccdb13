/**
 * When a reminder rings keeps its distance from what it reminds of. Days before are counted by clocks, and so is all that
 * reminds of a whole day: "at nine" is nine, also on a day of 23 hours.
 */
import { minutesInto, timeOfDay } from "../calendar-day";

const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;

export interface Start {
  startAt: number;
  allDay: boolean;
}

export function triggerOf({ startAt, allDay }: Start, minutesBefore: number): number {
  if (allDay) return timeOfDay(startAt, -minutesBefore);
  return minutesBefore % DAY_MINUTES === 0
    ? timeOfDay(startAt, minutesInto(startAt, startAt) - minutesBefore)
    : startAt - minutesBefore * MINUTE_MS;
}

export function minutesBefore({ startAt, allDay }: Start, triggerAt: number): number {
  const shown = (allDay ? 0 : minutesInto(startAt, startAt)) - minutesInto(startAt, triggerAt);
  return allDay || shown % DAY_MINUTES === 0 ? shown : (startAt - triggerAt) / MINUTE_MS;
}

/** The same reminder when its start has moved. Between a whole day and a time it keeps its own clock time. */
export function movedTrigger(triggerAt: number, from: Start, to: Start): number {
  const allDay = from.allDay || to.allDay;
  return triggerOf({ ...to, allDay }, minutesBefore({ ...from, allDay }, triggerAt));
}
