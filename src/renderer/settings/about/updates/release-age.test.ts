/*
 * Checks the wording against a fixed now, including a future day and a date that is none.
 */
import { expect, test } from "vitest";
import { formatReleaseAge } from "./release-age";

const now = new Date("2026-05-20T15:00:00").getTime();

// 14 days give two weeks; 30 days already give the date.
test.each([
  ["2026-05-20", "今天发布"],
  ["2026-06-01", "今天发布"],
  ["2026-05-19", "昨天发布"],
  ["2026-05-18", "2 天前发布"],
  ["2026-05-06", "2 周前发布"],
  ["2026-04-20", "2026年4月20日"],
  ["2026-13-01", "2026-13-01"],
])("%s: %s", (date, text) => expect(formatReleaseAge(date, now)).toBe(text));
