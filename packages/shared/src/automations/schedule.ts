/** When an automation runs. A wall time belongs to the automation's zone, through every change of its clocks. */
import { DateTime } from "luxon";
import type { Automation } from "../messages/types/automation";

export type Schedule = Pick<
  Automation,
  "scheduleType" | "intervalMinutes" | "timeOfDay" | "timeZone" | "dayOfWeek" | "dayOfMonth" | "scheduledAt"
>;

export const DEFAULT_TIMES: readonly string[] = ["09:00"];
export const DEFAULT_WEEKDAYS: readonly number[] = [1];
export const DEFAULT_MONTH_DAYS: readonly number[] = [1];
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const FALLBACK_MS = 10 * MINUTE_MS;
/** After so many days without a run there will never be one. */
const LONGEST_GAP_DAYS = 370;

export const orUsual = <Value>(list: readonly Value[] | undefined, usual: readonly Value[]) =>
  list?.length ? list : usual;

/** An editor also sends the days of a task that runs daily, and they decide nothing. */
export function decidingFields(schedule: Schedule): Partial<Schedule> {
  const { scheduleType, intervalMinutes, scheduledAt, timeZone, timeOfDay, dayOfWeek, dayOfMonth } = schedule;
  if (scheduleType === "interval") return { scheduleType, intervalMinutes };
  if (scheduleType === "once") return { scheduleType, scheduledAt };
  return {
    scheduleType,
    timeZone,
    timeOfDay: [...orUsual(timeOfDay, DEFAULT_TIMES)],
    ...(scheduleType === "weekly" && { dayOfWeek: [...orUsual(dayOfWeek, DEFAULT_WEEKDAYS)] }),
    ...(scheduleType === "monthly" && { dayOfMonth: [...orUsual(dayOfMonth, DEFAULT_MONTH_DAYS)] }),
  };
}

/** `time` stands for a date alone, which every zone counts alike: its midnight in UTC. */
function isOnDay({ scheduleType, dayOfWeek, dayOfMonth }: Schedule, time: number): boolean {
  if (scheduleType !== "weekly" && scheduleType !== "monthly") return true;
  const date = new Date(time);
  if (scheduleType === "weekly") return orUsual(dayOfWeek, DEFAULT_WEEKDAYS).includes(date.getUTCDay());
  // The 31st of a short month is its last day.
  const lastDay = new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();
  return orUsual(dayOfMonth, DEFAULT_MONTH_DAYS).some((wanted) => Math.min(wanted, lastDay) === date.getUTCDate());
}

/** Asking a zone for its clocks takes long, and a calendar asks for hundreds of automations at once. */
const knownMoments = new Map<string, Map<number, number | undefined>>();
const MOST_CLOCKS = 500;

/**
 * When it is `time` on a date, given as its midnight in UTC. Nothing when the clocks skip that time, the first of the two
 * when they repeat it.
 */
function clockIn(zone: string, time: string): (date: number) => number | undefined {
  const key = `${zone} ${time}`;
  let moments = knownMoments.get(key);
  if (!moments) {
    if (knownMoments.size >= MOST_CLOCKS) knownMoments.clear();
    knownMoments.set(key, (moments = new Map()));
  }
  const known = moments;
  const [hour = 9, minute = 0] = time.split(":").map(Number);
  return (date) => {
    if (!known.has(date)) {
      const possible = DateTime.fromMillis(date, { zone: "utc" })
        .setZone(zone, { keepLocalTime: true })
        .set({ hour, minute })
        .getPossibleOffsets()
        .filter((moment) => moment.hour === hour && moment.minute === minute)
        .map((moment) => moment.toMillis());
      known.set(date, possible.length > 0 ? Math.min(...possible) : undefined);
    }
    return known.get(date);
  };
}

/** The runs of a daily, weekly or monthly schedule after this moment, in their order. */
export function* wallTimesAfter(schedule: Schedule, after: number): Generator<number, void> {
  const now = DateTime.fromMillis(after, { zone: schedule.timeZone || "system" });
  if (!now.isValid) throw new RangeError(`Invalid time zone specified: ${schedule.timeZone}`);
  const { year, month, day, zoneName } = now;
  const clocks = orUsual(schedule.timeOfDay, DEFAULT_TIMES).map((time) => clockIn(zoneName, time));
  const first = Date.UTC(year, month - 1, day);
  for (let offset = 0, gap = 0; gap < LONGEST_GAP_DAYS; offset++, gap++) {
    const date = first + offset * DAY_MS;
    if (!isOnDay(schedule, date)) continue;
    let last = after;
    for (const moment of clocks.map((momentOn) => momentOn(date) ?? 0).sort((one, other) => one - other)) {
      if (moment <= last) continue;
      last = moment;
      gap = 0;
      yield moment;
    }
  }
}

/** A schedule that makes no sense runs in ten minutes rather than never. */
export function computeNextRunAt(
  schedule: Schedule,
  now = Date.now(),
  warn: (message: string) => void = () => {},
): number {
  const { scheduleType, scheduledAt, intervalMinutes = NaN } = schedule;
  if (scheduleType === "once") {
    if (Number.isFinite(scheduledAt) && scheduledAt! > 0) return scheduledAt!;
    warn(`[定时任务] computeNextRunAt: once 缺少有效 scheduledAt (${scheduledAt})，回退到 10 分钟后`);
    return now + FALLBACK_MS;
  }
  if (scheduleType === "interval") {
    if (intervalMinutes >= 1 && Number.isFinite(intervalMinutes)) return now + intervalMinutes * MINUTE_MS;
    warn(`[定时任务] computeNextRunAt: intervalMinutes 非法 (${intervalMinutes})，回退到 10 分钟`);
    return now + FALLBACK_MS;
  }
  const next = wallTimesAfter(schedule, now).next();
  if (next.done) throw new Error("任务时区内一年内没有有效调度时刻");
  return next.value;
}

type Planned = Schedule & Pick<Automation, "nextRunAt" | "maxRuns"> & { runCount?: number };

/** The runs that are to come between these moments, as far as the schedule tells now. */
export function* expandAutomationOccurrences(automation: Planned, from: number, to: number): Generator<number, void> {
  const { scheduleType, nextRunAt = 0, intervalMinutes = 0, maxRuns, runCount = 0 } = automation;
  let left = maxRuns === undefined ? Infinity : Math.max(maxRuns - runCount, 0);
  if (!(Number.isFinite(nextRunAt) && nextRunAt > 0) || left === 0) return;
  if (scheduleType === "once") {
    if (nextRunAt >= from && nextRunAt <= to) yield nextRunAt;
    return;
  }
  if (scheduleType === "interval") {
    if (!(intervalMinutes >= 1)) return;
    const step = intervalMinutes * MINUTE_MS;
    const skipped = Math.max(Math.ceil((from - nextRunAt) / step), 0);
    left -= skipped;
    for (let time = nextRunAt + skipped * step; time <= to && left > 0; time += step, left--) yield time;
    return;
  }
  for (const time of wallTimesAfter(automation, nextRunAt - 1)) {
    if (time > to || left <= 0) return;
    left--;
    if (time >= from) yield time;
  }
}
