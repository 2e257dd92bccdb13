/*
 * Checks times in both directions: text that `readTime` turns into milliseconds, and records whose
 * times `withWrittenTimes` turns into text. Where neither the text nor the caller names a zone,
 * the expected values are built from local date parts, otherwise from UTC.
 */
import { expect, test } from "vitest";
import { assertAhead, readTime, withWrittenTimes, writeTime } from ".";

/**
 * Months count from zero, as in `Date`: 11 is December.
 */
const at = (...parts: [number, number, number, number?, number?, number?]) => new Date(...parts).getTime();

// Full-width digits and colons become plain ones through NFKC before the pattern is tried.
test.each([
  ["2026-12-31 09:00", at(2026, 11, 31, 9)],
  ["2026-12-31 周四 09:00", at(2026, 11, 31, 9)],
  ["２０２６年12月31日（星期四）9：05", at(2026, 11, 31, 9, 5)],
  ["2026/1/4 周天", at(2026, 0, 4)],
  ["2026-12-31T09:00:30", at(2026, 11, 31, 9, 0, 30)],
  ["2026-12-31T09:00:00.000Z", Date.UTC(2026, 11, 31, 9)],
  ["2026-12-31T09:00+08:00", Date.UTC(2026, 11, 31, 1)],
])("%s is understood", (text, time) => expect(readTime(text)).toBe(time));

test.each([
  ["1767171600000", /看不懂时间/],
  ["明天九点", /看不懂时间/],
  ["2026-02-30 09:00", /没有“2026-02-30 09:00”这个时间/],
  ["2026-12-31 24:30", /没有“/],
  ["2026-12-31 周五 09:00", "2026-12-31 是周四，不是周五"],
])("%s is refused", (text, refusal) => expect(() => readTime(text)).toThrow(refusal));

test("a date alone, another zone, and a clock that was put forward", () => {
  expect(readTime("2026-12-31", { dateAlone: "end" })).toBe(at(2027, 0, 1));
  expect(() => readTime("2026-12-31", { dateAlone: "refused" })).toThrow("没有写明几点几分");
  expect(readTime("2026-12-31 09:00", { zone: "Asia/Tokyo" })).toBe(Date.UTC(2026, 11, 31, 0));
  // Berlin's clocks go from 02:00 to 03:00 that night, so the hour that comes out is not the 2
  // that was asked for.
  expect(() => readTime("2026-03-29 02:30", { zone: "Europe/Berlin" })).toThrow("没有“");
  expect(() => assertAhead("提醒时间", at(2026, 11, 30, 8), at(2026, 11, 31, 9))).toThrow(
    "提醒时间（2026-12-30 周三 08:00）已经过去，现在是 2026-12-31 周四 09:00",
  );
});

test("what is written can be read again, and a record's versions stay as they are", () => {
  const time = at(2026, 11, 31, 23, 59, 30);
  expect(readTime(writeTime(time))).toBe(time);
  // `count` holds the same number as `triggerAt` but stays one, since its name ends in neither At
  // nor Until.
  const todo = { title: "1", dueAt: at(2026, 11, 31), updatedAt: time, reminders: [{ triggerAt: time, count: time }] };
  expect(withWrittenTimes(todo, { exact: ["updatedAt"] })).toEqual({
    title: "1",
    dueAt: "2026-12-31 周四",
    updatedAt: time,
    reminders: [{ triggerAt: "2026-12-31 周四 23:59:30", count: time }],
  });
});
