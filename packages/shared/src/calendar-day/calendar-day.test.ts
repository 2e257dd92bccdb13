/*
 * Checks that whole days and wall times survive changes of clocks and of time zone. The tests
 * switch the zone of the process through `TZ`, so the same functions are asked under one zone
 * after another. One carries a row of days through several zones, the other sets reminders on days
 * of 23 and 25 hours.
 */
import { afterEach, expect, test, vi } from "vitest";
import { addDays, daysBetween, isWholeDay, minutesInto, startOfDay, timeOfDay } from ".";
import { sameClockHere } from "../other-clocks";
import { movedTrigger, minutesBefore, triggerOf } from "../reminder-times";
import { readTime } from "../written-times";

// Without this the last zone would stay set for the tests that follow.
afterEach(() => vi.unstubAllEnvs());

/** Their clocks skip midnight on some days, and show it twice on others. */
const zones = [
  "Asia/Shanghai",
  "Africa/Cairo",
  "Pacific/Apia",
  "America/Santiago",
  "America/Havana",
  "Atlantic/Azores",
];
/**
 * Swedish dates are written as yyyy-MM-dd, the same form as the expected days.
 */
const dateOf = (time: number) => new Date(time).toLocaleDateString("sv");

test("a day stays the same one on every journey, and one day after another is there", () => {
  const days = Array.from({ length: 800 }, (_, count) => new Date(Date.UTC(2026, 0, 1 + count)).toJSON().slice(0, 10));
  let moments: number[] = [];
  let from = "";
  // Only the first zone reads the days from text. Each later one converts the moments of the zone
  // before it, there and back, so an error made on the way would be carried along and show.
  for (const zone of [...zones, ...zones.toReversed()]) {
    vi.stubEnv("TZ", zone);
    moments = from ? moments.map((time) => sameClockHere(from, time)) : days.map((day) => readTime(day));
    expect(moments.map(dateOf)).toEqual(days);
    expect(moments.every(isWholeDay)).toBe(true);
    expect(moments.map((_, count) => addDays(moments[0]!, count))).toEqual(moments);
    expect(days.map((day) => readTime(day))).toEqual(moments);
    from = zone;
  }
});

test.each([
  // Two of 23 hours and two of 25; in Cairo midnight itself is missing.
  ["America/New_York", new Date("2026-03-08T12:00Z"), new Date("2026-11-01T12:00Z")],
  ["Africa/Cairo", new Date("2026-04-24T12:00Z"), new Date("2026-10-30T12:00Z")],
])("nine is nine on the days on which clocks of %s change", (zone, ...dates) => {
  vi.stubEnv("TZ", zone);
  for (const date of dates) {
    const day = startOfDay(+date);
    const wholeDay = { startAt: day, allDay: true };
    const nine = triggerOf(wholeDay, -9 * 60);
    // Minus 540 minutes before the start means nine hours into the day by the clock, whether or
    // not an hour was skipped or repeated since midnight.
    expect([new Date(nine).getHours(), minutesInto(day, nine), minutesBefore(wholeDay, nine)]).toEqual([9, 540, -540]);
    const meeting = { startAt: timeOfDay(day, 600), allDay: false };
    const dayBefore = triggerOf(meeting, 24 * 60);
    // A day ahead is 1440 minutes of clock time: the reminder of a meeting at 10:00 stands at
    // 10:00 on the day before.
    expect(dayBefore).toBe(timeOfDay(addDays(day, -1), 600));
    expect(minutesBefore(meeting, dayBefore)).toBe(24 * 60);
    expect(triggerOf(meeting, 15)).toBe(timeOfDay(day, 585));
    expect(movedTrigger(nine, wholeDay, { startAt: addDays(day, 1), allDay: true })).toBe(
      timeOfDay(addDays(day, 1), 540),
    );
    expect(daysBetween(day, addDays(day, 3))).toBe(3);
  }
});
