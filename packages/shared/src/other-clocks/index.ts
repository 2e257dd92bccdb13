/** Days and times in other time zones than that of this machine. */
import { DateTime } from "luxon";

/** In the time zone of `moment`. Where clocks are put back past midnight, the day begins with the first of the two. */
export function beginningOfDay(moment: DateTime): DateTime {
  const midnight = moment.startOf("day");
  const earlier = midnight.minus({ hours: 1 });
  return earlier.hasSame(midnight, "day") ? earlier : midnight;
}

export function isWholeDayIn(zone: string, time: number): boolean {
  const moment = DateTime.fromMillis(time, { zone });
  return +beginningOfDay(moment) === time;
}

/** When clocks here show what those of `zone` do at `time`. A whole day stays one, whatever they show as it begins. */
export function sameClockHere(zone: string, time: number): number {
  const there = DateTime.fromMillis(time, { zone });
  if (!there.isValid) return time;
  if (!isWholeDayIn(zone, time)) return +there.setZone("system", { keepLocalTime: true });
  return new Date(there.year, there.month - 1, there.day).getTime();
}
