/*
 * Checks that `dayInMonth` answers the midnight of the same day, or of the last one in a shorter
 * month, also across years.
 */
import { expect, test } from "vitest";
import { dayInMonth } from "./month-days";

test.each([
  ["2027-03-31T15:00", -1, "2027-02-28T00:00"],
  ["2028-03-31T15:00", -1, "2028-02-29T00:00"],
  ["2027-01-15T15:00", -3, "2026-10-15T00:00"],
  ["2026-12-31T00:00", 2, "2027-02-28T00:00"],
])("from %s on, %d months lead to %s, never into the month behind", (day, count, other) => {
  expect(dayInMonth(Date.parse(day), count)).toBe(Date.parse(other));
});
