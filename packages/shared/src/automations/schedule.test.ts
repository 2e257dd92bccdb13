/*
 * Checks the computation of runs against wall times written out for New York, whose clocks change
 * twice a year. Small helpers turn ISO text into milliseconds and back, and complete a partial
 * schedule, so that the cases read as dates. The tests go from the single next run, through
 * intervals and fallbacks, to the runs within a range and the line that describes a schedule.
 */
import { DateTime } from "luxon";
import { expect, test, vi } from "vitest";
import { computeNextRunAt, describeAutomationSchedule, expandAutomationOccurrences, type Schedule } from ".";

const zone = "America/New_York";
const at = (text: string, timeZone = zone) => DateTime.fromISO(text, { zone: timeZone }).toMillis();
/**
 * The offset is written too, since on 1 November 01:30 comes twice and only -04:00 or -05:00 tells
 * which one is meant.
 */
const written = (time: number, timeZone = zone) =>
  DateTime.fromMillis(time, { zone: timeZone }).toFormat("yyyy-MM-dd HH:mm ZZ");
const schedule = (fields: Partial<Schedule>): Schedule => ({ scheduleType: "daily", timeZone: zone, ...fields });

// The next run lies strictly after the given moment: at 09:00 sharp the answer is 18:00, although
// the list names the later time first. A skipped 02:30 waits for the next day, and a repeated
// 01:30 runs only the first time. Day 31 falls on 28 February, and on 30 April when that is the
// last day.
test.each([
  ["2026-05-06T08:00", { timeOfDay: ["18:00", "09:00"] }, "2026-05-06 09:00 -04:00"],
  ["2026-05-06T09:00", { timeOfDay: ["18:00", "09:00"] }, "2026-05-06 18:00 -04:00"],
  ["2026-05-06T19:00", { timeOfDay: ["18:00", "09:00"] }, "2026-05-07 09:00 -04:00"],
  // Clocks go forward at 02:00 on 8 March, and back at 02:00 on 1 November.
  ["2026-03-08T00:00", { timeOfDay: ["02:30"] }, "2026-03-09 02:30 -04:00"],
  ["2026-11-01T00:00", { timeOfDay: ["01:30"] }, "2026-11-01 01:30 -04:00"],
  ["2026-11-01T01:30", { timeOfDay: ["01:30"] }, "2026-11-02 01:30 -05:00"],
  ["2026-05-06T10:00", { scheduleType: "weekly", dayOfWeek: [3], timeOfDay: ["09:00"] }, "2026-05-13 09:00 -04:00"],
  ["2026-05-06T10:00", { scheduleType: "weekly", dayOfWeek: [0, 5] }, "2026-05-08 09:00 -04:00"],
  ["2026-02-01T00:00", { scheduleType: "monthly", dayOfMonth: [31] }, "2026-02-28 09:00 -05:00"],
  ["2026-04-30T09:00", { scheduleType: "monthly", dayOfMonth: [31] }, "2026-05-31 09:00 -04:00"],
] satisfies [string, Partial<Schedule>, string][])("after %s %o runs at %s", (now, fields, next) => {
  expect(written(computeNextRunAt(schedule(fields), at(now)))).toBe(next);
});

test("intervals and single runs, and what makes no sense", () => {
  const warn = vi.fn();
  // Gives the distance from a fixed now, so a fallback shows as 600000, which is ten minutes.
  const after = (fields: Partial<Schedule>) => computeNextRunAt(schedule(fields), 1_000_000, warn) - 1_000_000;
  expect(after({ scheduleType: "interval", intervalMinutes: 1 })).toBe(60_000);
  expect(after({ scheduleType: "interval", intervalMinutes: 0 })).toBe(600_000);
  // A moment in the past is returned as it stands, without a warning; only a missing one falls
  // back.
  expect(after({ scheduleType: "once", scheduledAt: 5 })).toBe(5 - 1_000_000);
  expect(after({ scheduleType: "once" })).toBe(600_000);
  expect(warn).toHaveBeenCalledTimes(2);
  expect(() => after({ timeZone: "Nowhere/None" })).toThrow("Invalid time zone");
});

test("what is to come, as far as the limit of runs allows", () => {
  const runs = (fields: Parameters<typeof expandAutomationOccurrences>[0], from: string, to: string) =>
    [...expandAutomationOccurrences(fields, at(from), at(to))].map((time) => written(time).slice(5, 16));
  const daily = { ...schedule({ timeOfDay: ["18:00", "09:00"] }), nextRunAt: at("2026-05-06T18:00") };
  expect(runs(daily, "2026-05-06", "2026-05-08")).toEqual(["05-06 18:00", "05-07 09:00", "05-07 18:00"]);
  // Two runs are left of three. The one at 18:00 on 6 May lies before the range but still uses one
  // up, so a single run remains to be shown.
  expect(runs({ ...daily, maxRuns: 3, runCount: 1 }, "2026-05-07", "2026-05-20")).toEqual(["05-07 09:00"]);
  // From 3 May 10:10 to 6 May 10:00 are 4310 minutes, so 144 steps of 30 are skipped and the first
  // run shown is at 10:10.
  const often = { ...schedule({ scheduleType: "interval", intervalMinutes: 30 }), nextRunAt: at("2026-05-03T10:10") };
  expect(runs(often, "2026-05-06T10:00", "2026-05-06T11:00")).toEqual(["05-06 10:10", "05-06 10:40"]);
});

test.each([
  [{ scheduleType: "weekly", dayOfWeek: [1, 3], timeOfDay: ["09:00"] }, "每周一、周三 09:00"],
  [{ scheduleType: "monthly", dayOfMonth: [1, 31] }, "每月 1、31 号 09:00"],
  [{ scheduleType: "interval", intervalMinutes: 90 }, "每 1 小时 30 分"],
  [{ scheduleType: "once" }, "仅运行一次（指定时间）"],
] satisfies [Partial<Schedule>, string][])("%o reads %s", (fields, text) => {
  expect(describeAutomationSchedule(schedule(fields))).toBe(text);
});
