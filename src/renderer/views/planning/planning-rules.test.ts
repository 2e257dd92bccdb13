/*
 * Tests the rules behind the planning views without rendering them: date texts, clock times as
 * people type them, event drafts, calendar layout, schedules and automation drafts. Dates are
 * built in local time, so the expected labels hold in whatever zone the tests run. Where the
 * current moment matters, a test either fakes the clock, and puts the real one back at its end, or
 * counts from `Date.now()`.
 */
import type { Schedule } from "@riziro/shared/automations";
import { addDays, startOfDay } from "@riziro/shared/calendar-day";
import type { Automation, PlanningCalendarEvent } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { todayAtom } from "../../state/planning/today";
import { readClockTime } from "../../ui/clock-time";
import { daysOfMonth } from "../../ui/month-days";
import {
  buildAutomationCreateInput,
  newAutomationDraft,
  storedPart,
  withForeignChanges,
} from "./automations/editor/draft";
import { formatAutomationScheduleLabel, stateOf, summarizeAutomationSchedule } from "./automations/schedule-text";
import { contentsByDay } from "./calendar/calendar-days";
import { inputOf, newEventDraft, shownEnd, withAllDay, withEnd, withStart } from "./calendar/event-draft";
import { reminderChoices } from "./calendar/event-reminders";
import { eventTime } from "./calendar/item-times";
import { layoutTimedLanes } from "./calendar/timed-lanes";
import { buildWeekModel } from "./calendar/week-model";
import { formatPlanDateLabel, isOverdue, weekTitle } from "./plan-date";

/**
 * A moment in May 2026, as months count from 0. Without an hour it is midnight, which stands for a
 * whole day. Days may run over the month: `at(5 + 365)` is 5 May 2027.
 */
const at = (day: number, hour = 0, minute = 0) => new Date(2026, 4, day, hour, minute).getTime();

// Seen from 6 May. A date 364 days off is beyond the half year within which the year is left out,
// so it is written in full.
test.each([
  [undefined, "设置计划日期"],
  [at(6), "今天"],
  [at(7), "明天"],
  [at(7, 9, 30), "明天 · 09:30"],
  [at(9), "5/9周六"],
  [at(5 + 365), "2027/5/5周三"],
])("a plan for %s reads %s", (dueAt, label) => expect(formatPlanDateLabel(dueAt, at(6))).toBe(label));

// Weeks start on Sunday here. The one from 27 December ends on 2 January and names both years; the
// one from 31 January ends on 6 February, and the year is not repeated.
test("a week over the end of a month is named after both", () => {
  const weeks = [new Date(2026, 11, 27), new Date(2027, 0, 3), new Date(2027, 0, 31)];
  expect(weeks.map((day) => weekTitle(day.getTime()))).toEqual([
    "2026年12月 – 2027年1月",
    "2027年1月",
    "2027年1月 – 2月",
  ]);
});

test("a day is overdue when it is over, a time when it has come", () => {
  // A whole day is still open at 23:00 and overdue from the next midnight on.
  expect([isOverdue(at(6), at(6, 23)), isOverdue(at(6), at(7))]).toEqual([false, true]);
  // A time is overdue at its very minute: 09:00 at 09:00.
  expect([isOverdue(at(6, 9), at(6, 8)), isOverdue(at(6, 9), at(6, 9))]).toEqual([false, true]);
});

// Each row holds several writings, parted by spaces, of one time. They are compared as pairs with
// their input, so a failure shows which writing was misread. The last row must be refused: hour
// 24, minute 60, a bare "下午" and the like.
test.each([
  ["9:30 0930 9：30 ９点半 上午9:30 九点三十 9:30am", "09:30"],
  ["9 九点 9点整 早上9点", "09:00"],
  ["18：３０ 18点30分 下午6:30 晚上六点半 6:30PM", "18:30"],
  ["0:15 凌晨12点一刻 晚上12:15 12:15am", "00:15"],
  ["中午12点 12pm 十二点 12。00", "12:00"],
  ["晚上十一点四十五 23.45", "23:45"],
  ["24:00 9:5 9:60 明天 6点7 下午 30点", undefined],
])("%s is %s", (written, time) =>
  expect(written.split(" ").map((each) => [each, readClockTime(each)])).toEqual(
    written.split(" ").map((each) => [each, time]),
  ),
);

test("the open window notices the next day, also after a night's sleep", () => {
  vi.useFakeTimers({ now: at(6, 23, 30) });
  const store = createStore();
  // Collects the day at each notification. The subscription also keeps the atom mounted, and its
  // timer with it.
  const seen: number[] = [];
  const end = store.sub(todayAtom, () => seen.push(store.get(todayAtom)));
  expect(store.get(todayAtom)).toBe(at(6));
  // The clock goes on, and the timers do not.
  vi.setSystemTime(at(9, 8));
  // The clock has jumped to 8:00 on the 9th without firing timers. Little more than a minute of
  // timer time must be enough to notice.
  vi.advanceTimersByTime(60_100);
  // Sixteen hours after 8:01 it is just past midnight on the 10th.
  vi.advanceTimersByTime(16 * 3_600_000);
  // Only the last two are compared, so earlier notifications do not matter.
  expect(seen.slice(-2)).toEqual([at(9), at(10)]);
  // One timer is pending however many have fired, and unsubscribing must leave none.
  expect(vi.getTimerCount()).toBe(1);
  end();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test("an event's reminders go with its start, and a whole day rings when people are awake", () => {
  const meeting = { ...newEventDraft(at(6, 10), at(6, 11)), title: "会", reminders: [15] };
  // Reminders are kept as minutes before the start and turned into moments only for the input.
  // That is why they follow when the start moves.
  const times = (draft: typeof meeting) => inputOf(draft).reminders!.map(({ triggerAt }) => triggerAt);
  expect(times(meeting)).toEqual([at(6, 9, 45)]);
  expect(times(withStart(meeting, at(7, 14)))).toEqual([at(7, 13, 45)]);
  // A whole-day event starts at midnight, where 15 minutes before would ring at 23:45. It rings at
  // 09:00 on the day instead.
  expect(times(withAllDay(meeting, true))).toEqual([at(6, 9)]);
  // It is 09:40 and the meeting is at 10:00. The reminder of 120 minutes would have rung at 08:00,
  // yet it stays among the choices because it is already set.
  const labels = reminderChoices({ ...meeting, reminders: [120] }, at(6, 9, 40)).map(({ label }) => label);
  expect(labels).toEqual(["开始时", "5 分钟前", "15 分钟前", "2 小时前"]);
});

test("an event keeps its days while its form is changed", () => {
  const meeting = newEventDraft(at(6, 10), at(6, 11));
  const whole = withAllDay(meeting, true);
  // The stored end is exclusive: an event on the 6th alone ends at midnight of the 7th, while the
  // form shows the 6th.
  expect([whole.startAt, whole.endAt, shownEnd(whole)]).toEqual([at(6), at(7), at(6)]);
  const timed = withAllDay(whole, false);
  // Switching back does not bring 10:00 to 11:00 back; the event runs from midnight to midnight.
  expect([timed.startAt, timed.endAt]).toEqual([at(6), at(7)]);
  // An end that is already midnight gains no further day.
  expect(withAllDay(timed, true).endAt).toBe(at(7));
  // `withEnd` takes the last day as the form shows it and stores the midnight after it: the 8th
  // becomes the 9th.
  expect(withEnd(whole, at(8)).endAt).toBe(at(9));
  // Moving the start keeps the length, here one hour, in both directions.
  expect([withStart(meeting, at(6, 12)).endAt, withStart(meeting, at(6, 9)).endAt]).toEqual([at(6, 13), at(6, 10)]);
  // The same for whole days: the 6th to the 8th are three days, so from the 9th on the exclusive
  // end is the 12th.
  expect(withStart(withEnd(whole, at(8)), at(9)).endAt).toBe(at(12));
});

// The end names its day only when it falls on another one, and midnight right after the start's
// day does not count as such. For whole days the exclusive end is written as the last day: the 9th
// reads 5/8.
test.each([
  [{ startAt: at(6, 9), endAt: at(6, 17) }, "5/6 09:00 – 17:00"],
  [{ startAt: at(6, 9), endAt: at(8, 17) }, "5/6 09:00 – 5/8 17:00"],
  [{ startAt: at(6, 22), endAt: at(7) }, "5/6 22:00 – 00:00"],
  [{ startAt: at(6), allDay: true }, "全天"],
  [{ startAt: at(6), endAt: at(9), allDay: true }, "全天 5/6 – 5/8"],
])("%o is told as %s", (event, text) => {
  // These texts leave the year out only near the current date, so the clock is set to the events'
  // own time.
  vi.useFakeTimers({ now: at(6) });
  expect(eventTime({ allDay: false, ...event } as PlanningCalendarEvent)).toBe(text);
  vi.useRealTimers();
});

test("a month has the rows that it needs", () => {
  // 1 August 2026 is a Saturday: six cells before it and 31 days need six rows.
  expect(daysOfMonth(new Date(2026, 7, 1).getTime()).cells).toHaveLength(42);
  // February 2026 begins on a Sunday and has 28 days, so four rows hold it exactly.
  expect(daysOfMonth(new Date(2026, 1, 1).getTime()).cells).toHaveLength(28);
});

test("an event stands on all of its days, and beside what overlaps", () => {
  const event = (startAt: number, endAt: number) =>
    ({ id: "e", startAt, endAt, allDay: false }) as PlanningCalendarEvent & { endAt: number };
  // The first event crosses midnight and stands on both days. The second ends at midnight of the
  // 9th, which does not put it on the 9th.
  const days = contentsByDay([event(at(6, 22), at(7, 2)), event(at(8), at(9))], [], at(1), at(31));
  expect([...days.keys()]).toEqual([at(6), at(7), at(8)]);
  const lanes = layoutTimedLanes(
    [
      event(at(6, 10), at(6, 11)),
      event(at(6, 9), at(6, 10)),
      event(at(6, 9, 30), at(6, 11)),
      event(at(6, 11), at(6, 12)),
      event(at(6, 23), at(7, 5)),
    ],
    at(6),
  );
  // Ordered by start. 9:00–10:00 and 9:30–11:00 overlap and take two lanes; 10:00–11:00 reuses the
  // first, free again at 10:00. An event that starts when the others end begins a new cluster, so
  // 11:00 has the full width.
  expect(lanes.map(({ lane, laneCount }) => `${lane}/${laneCount}`)).toEqual(["0/2", "1/2", "0/2", "0/1", "0/1"]);
  // What goes on until 5:00 the next day is cut off at midnight.
  expect(lanes.at(-1)!.end).toBe(at(7));
});

test("tasks that begin together leave room for the rest of the day", () => {
  const task = (id: string, fields: Partial<Automation> = {}) =>
    ({
      id,
      active: true,
      scheduleType: "daily",
      timeOfDay: ["09:00"],
      nextRunAt: at(6, 9),
      timeZone: "",
      ...fields,
    }) as Automation;
  // Hourly from 9:00 up to 23:00, which makes 15 runs on that day.
  const often = task("often", { scheduleType: "interval", intervalMinutes: 60, nextRunAt: at(6, 9) });
  // The week starts on Sunday the 3rd, so index 3 is the 6th. Each block is written as its number
  // of tasks × its count of runs.
  const blocksOf = (...tasks: Automation[]) =>
    buildWeekModel(at(3), [], [], tasks).days[3]!.timedSegments.map(({ item }) =>
      item.kind === "automation" ? `${item.automations.length}×${item.count}` : "",
    );
  // Two tasks at the same time keep a block each, whereas four are drawn together as one. The
  // repeating task stays by itself in both cases.
  expect(blocksOf(task("a"), task("b"), often)).toEqual(["1×15", "1×1", "1×1"]);
  expect(blocksOf(...["a", "b", "c", "d"].map((id) => task(id)), often)).toEqual(["1×15", "4×1"]);
});

// Weekday 1 is Monday. Intervals are told in hours only when they divide evenly: 180 minutes are 3
// hours, 90 stay minutes.
test.each([
  [{ scheduleType: "weekly", dayOfWeek: [1, 3], timeOfDay: ["09:00", "18:00"] }, "每周一、周三 09:00/18:00"],
  [{ scheduleType: "monthly", dayOfMonth: [1, 31] }, "每月 1、31 日 09:00"],
  [{ scheduleType: "interval", intervalMinutes: 180 }, "每 3 小时"],
  [{ scheduleType: "interval", intervalMinutes: 90 }, "每 90 分钟"],
] satisfies [Partial<Schedule>, string][])("a calendar writes %o as %s", (schedule, label) =>
  expect(formatAutomationScheduleLabel(schedule as Schedule)).toBe(label),
);

test("a task whose times belong to another zone names it", () => {
  const daily: Schedule = { scheduleType: "daily", timeOfDay: ["09:00"] };
  const local = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // Picks a zone that differs from the machine's own, so the test means the same wherever it runs.
  const away = local === "Asia/Shanghai" ? "Europe/Berlin" : "Asia/Shanghai";
  const name = away === "Asia/Shanghai" ? "中国时间" : "德国时间";
  expect(formatAutomationScheduleLabel({ ...daily, timeZone: local })).toBe("每天 09:00");
  expect(formatAutomationScheduleLabel({ ...daily, timeZone: away })).toBe(`每天 09:00（${name}）`);
  expect(summarizeAutomationSchedule({ ...daily, timeZone: away }).summary).toBe(`每天 09:00（${name}）`);
  // An interval has no clock time, so its zone is not named. With no length given it reads as 10
  // minutes.
  expect(summarizeAutomationSchedule({ scheduleType: "interval", timeZone: away }).summary).toBe("每 10 分钟");
});

test("a task that has run as often as it should is no paused one", () => {
  // Both of the last two are inactive; `completedAt` is what tells the finished one from the
  // paused one.
  expect([{ active: true }, { active: false }, { active: false, completedAt: 5 }].map(stateOf)).toEqual([
    "active",
    "paused",
    "completed",
  ]);
  // Nine o'clock tomorrow lies ahead at whatever hour the test runs. Its date changes from day to
  // day, hence the pattern instead of a fixed text.
  const tomorrow = addDays(startOfDay(Date.now()), 1);
  const once = { scheduleType: "once", scheduledAt: new Date(tomorrow).setHours(9) } as const;
  expect(summarizeAutomationSchedule(once).summary).toMatch(/^单次 \d+\/\d+ 09:00$/);
});

test("a task that is there goes on as before until a new choice is whole", () => {
  const usual = { channelId: "c", workspaceId: "w" };
  const stored = { ...newAutomationDraft("日报", usual), id: "a", prompt: "写日报" };
  // The prompt is a finished change, while the empty channel is not. `storedPart` must let the
  // first through and keep the stored channel and binding.
  const unfinished = { ...stored, prompt: "写周报", channelId: "", bindToSession: true };
  expect(storedPart(unfinished, stored)).toEqual({ ...stored, prompt: "写周报" });
  // A name of spaces alone counts as unfinished too, and does not hold back the prompt.
  expect(storedPart({ ...stored, name: " ", prompt: "写周报" }, stored)).toEqual({ ...stored, prompt: "写周报" });
  const { id: _, ...fresh } = unfinished;
  // A new task has no stored values to fall back on, so the same gaps lead to an inactive one.
  expect(buildAutomationCreateInput(fresh)).toMatchObject({ prompt: "写周报", active: false });
});

test("a task that runs once keeps its schedule until the new time lies ahead: who has chosen the day chooses the hour next", () => {
  const hour = 3_600_000;
  const tomorrow = { scheduleType: "once", scheduledAt: Date.now() + 19 * hour } as const;
  const stored = { ...newAutomationDraft("日报", { channelId: "c", workspaceId: "w" }), id: "a", prompt: "写" };
  // Saves a draft with a new name and a new single time, over a stored task whose schedule
  // `before` sets.
  const moved = (scheduledAt: number, before: Partial<typeof stored> = tomorrow) =>
    storedPart({ ...stored, name: "周报", scheduleType: "once", scheduledAt }, { ...stored, ...before });
  // The chosen time has passed: the name is saved, and the schedule stays that of tomorrow.
  expect(moved(Date.now() - 5 * hour)).toEqual({ ...stored, name: "周报", ...tomorrow });
  expect(moved(Date.now() + 4 * hour).scheduledAt).not.toBe(tomorrow.scheduledAt);
  // Its single time is over, and it repeats since.
  expect(moved(5, { scheduleType: "daily", scheduledAt: 5 })).toMatchObject({ scheduleType: "daily" });
  // Where the stored task is itself a single run at that past moment, its type remains "once".
  expect(moved(5, { scheduleType: "once", scheduledAt: 5 })).toMatchObject({ scheduleType: "once" });
  // It would start at once.
  expect(moved(5, { scheduleType: "once", scheduledAt: 5, active: false }).active).toBe(false);
  // With a time one hour ahead the result is active, though the stored task was not.
  expect(moved(Date.now() + hour, { scheduleType: "once", scheduledAt: 5, active: false }).active).toBe(true);
});

test("a form keeps what its person writes, and takes over the rest", () => {
  // The state from which both sides set out. A field that differs from it in `mine` was edited in
  // the form and wins, even if `theirs` has changed it too.
  const base = { ...newAutomationDraft("日报", {}), prompt: "写日报" };
  // The prompt differs by a trailing space alone, and that must survive while its person is
  // typing.
  const mine = { ...base, prompt: "写日报 ", name: "我的日报" };
  const theirs = { ...base, prompt: "写日报", name: "Agent 的日报", active: false, timeOfDay: ["18:00"] };
  // The name was changed on both sides and stays mine; `active` and `timeOfDay` were changed on
  // theirs alone and are taken over.
  expect(withForeignChanges(mine, base, theirs)).toEqual({ ...mine, active: false, timeOfDay: ["18:00"] });
});
