/*
 * Checks the limits and rounding of typed durations and the wording of the time that is left.
 */
import { expect, test } from "vitest";
import { remainingText, secondsOf } from "./duration";

// 0.5 minutes are 30 seconds and too short, 1.0001 minutes are 60.006 seconds and not whole, and
// 31 days exceed the thirty allowed.
test.each([
  ["1.5", "60", 90],
  ["1.1", "60", 66],
  ["0.5", "60", undefined],
  ["1.0001", "60", undefined],
  ["30", "86400", 2_592_000],
  ["31", "86400", undefined],
  ["", "60", undefined],
  ["x", "60", undefined],
])("%s × %s seconds", (amount, unit, seconds) => {
  expect(secondsOf(amount, unit)).toBe(seconds);
});

// 90,000,000 ms are 90,000 seconds: one day of 86,400 and 3,600 more, an hour. A second unit of
// zero is dropped, as in the last case.
test.each([
  [90_000_000, "1 天 1 小时"],
  [61_000, "1 分 1 秒"],
  [3_600_000, "1 小时"],
])("%i ms: %s", (ms, text) => {
  expect(remainingText(ms)).toBe(text);
});
