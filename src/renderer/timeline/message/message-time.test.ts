/*
 * Checks both forms of the label against a fixed `now`, with local dates, so neither clock nor
 * time zone matters.
 */
import { expect, test } from "vitest";
import { formatMessageTime } from "./message-time";

test("the year is named only when it is not this one", () => {
  const now = new Date(2026, 5, 1).getTime();
  expect(formatMessageTime(new Date(2026, 0, 1, 0, 5).getTime(), now)).toBe("01/01 00:05");
  expect(formatMessageTime(new Date(2025, 11, 31, 23, 59).getTime(), now)).toBe("2025/12/31 23:59");
});
