/*
 * Checks the planning store through its operations, on real SQLite files in temporary folders. The
 * date stands still at `now` until a test moves it with `vi.setSystemTime`, so what is due,
 * claimed or put off can be told to the millisecond. Most tests share `store`, which is closed and
 * replaced after each of them. Those that open a file again, bring data from one computer to
 * another, or lock or damage a file make stores of their own on a fixed path, and have to close
 * them themselves. Expected reminder times are mostly written as minutes counted from `now`.
 */
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../databases";
import { diskReason } from "../files";
import { createPlanningStore } from ".";

/**
 * Only the first `store` lives here. The folder is removed after each test, so a test that wants
 * to use it has to create it again.
 */
const folder = mkdtempSync(join(tmpdir(), "riziro-planning-"));
const minute = 60_000;
/**
 * Ten in the morning of 6 May 2026 in local time, as months count from 0. The numbers expected for
 * whole days rest on this hour: nine o'clock tomorrow is 23 * 60 minutes away.
 */
const now = new Date(2026, 4, 6, 10).getTime();
let store = createPlanningStore({ databasePath: () => join(folder, "planning.db") });

// Timers and `performance.now()` stay real, which the test of the locked database needs to measure
// how long it waits.
beforeEach(() => void vi.useFakeTimers({ now, toFake: ["Date"] }));
// The store is closed before the folder goes, so that no file in it is still open.
afterEach(() => {
  store.closePlanningDatabase();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
  store = createPlanningStore({
    // Each call makes another folder. The store calls this anew for each operation, but keeps the
    // database that it has opened. After a close the next operation would therefore meet an empty
    // one, which is why tests that open again use a fixed path.
    databasePath: () => join(mkdtempSync(join(tmpdir(), "riziro-planning-")), "planning.db"),
  });
});

/**
 * Counts from the constant `now`, not from the moved clock: a trigger at `now + 60 * minute` is 60
 * even after `vi.setSystemTime`.
 */
const triggersOf = ({ reminders }: { reminders: readonly { triggerAt: number }[] }) =>
  reminders.map(({ triggerAt }) => (triggerAt - now) / minute);

// An empty list is a choice too and gives no reminder; only a missing one brings the reminder at
// the due time.
test("a todo reminds of its due time by itself, unless its reminders were chosen", () => {
  const dueAt = now + 60 * minute;
  const chosen = [{ triggerAt: now + 5 * minute }];
  const today = new Date(2026, 4, 6).getTime();
  const tomorrow = new Date(2026, 4, 7).getTime();
  expect(triggersOf(store.createTodo({ title: "a", dueAt }))).toEqual([60]);
  expect(triggersOf(store.createTodo({ title: "a", dueAt, reminders: chosen }))).toEqual([5]);
  expect(triggersOf(store.createTodo({ title: "a", dueAt, reminders: [] }))).toEqual([]);
  // A due time at local midnight means the whole day, and no one is to be reminded at midnight. At
  // ten in the morning, today's comes 4 hours later, at 14:00, and tomorrow's 23 hours later, at
  // 9:00.
  expect(triggersOf(store.createTodo({ title: "today, when the morning is over", dueAt: today }))).toEqual([4 * 60]);
  expect(triggersOf(store.createTodo({ title: "tomorrow", dueAt: tomorrow }))).toEqual([23 * 60]);
  // It is now 22:00, when 14:00 has passed as well. The reminder comes an hour from then, at
  // 23:00, which is 13 hours after `now`.
  vi.setSystemTime(now + 12 * 60 * minute);
  expect(triggersOf(store.createTodo({ title: "today, late", dueAt: today }))).toEqual([13 * 60]);
  vi.setSystemTime(now);

  const { id } = store.createTodo({ title: "b", dueAt });
  expect(triggersOf(store.updateTodo({ id, dueAt: dueAt + minute })!)).toEqual([61]);
  // Without a due time there is nothing to remind of, so the reminder goes, and setting the time
  // again makes a new one.
  expect(triggersOf(store.updateTodo({ id, dueAt: null })!)).toEqual([]);
  const [reminder] = store.updateTodo({ id, dueAt })!.reminders;
  store.snoozePlanningReminder(reminder!.id, 5);
  // Moving to a later time drops the snooze: the reminder comes at nine tomorrow and no longer
  // carries `snoozedUntil`.
  const putOff = store.updateTodo({ id, dueAt: tomorrow })!;
  expect(triggersOf(putOff)).toEqual([23 * 60]);
  expect(putOff.reminders[0]).not.toMatchObject({ snoozedUntil: expect.any(Number) as number });
  expect(store.updateTodo({ id, status: "completed" })!.reminders[0]!.status).toBe("completed");
  expect(store.updateTodo({ id, status: "open" })).toMatchObject({ reminders: [{ status: "completed" }] });

  store.updateTodo({ id, status: "completed" });
  store.updateTodo({ id, dueAt: now + 90 * minute });
  vi.setSystemTime(now + 95 * minute);
  const toldOfB = () => store.listActivePlanningReminders().filter((each) => each.targetId === id);
  expect(toldOfB()).toEqual([]);
  store.updateTodo({ id, status: "open" });
  expect(toldOfB()).toHaveLength(1);
});

test("what is moved reminds as long before its new time as it would have before the old one", () => {
  const reminders = [{ triggerAt: now - 15 * minute }, { triggerAt: now }];
  const { id } = store.createCalendarEvent({ title: "评审", startAt: now, reminders });
  expect(store.claimDuePlanningReminders()).toHaveLength(2);
  const moved = store.updateCalendarEvent({ id, startAt: now + 90 * minute })!;
  expect(triggersOf(moved)).toEqual([75, 90]);
  vi.setSystemTime(now + 75 * minute);
  expect(store.claimDuePlanningReminders()).toHaveLength(1);

  const todo = store.createTodo({
    title: "a",
    dueAt: now + 300 * minute,
    reminders: [{ triggerAt: now + 200 * minute }],
  });
  expect(triggersOf(store.updateTodo({ id: todo.id, dueAt: now + 400 * minute })!)).toEqual([300]);
});

test("what is postponed reminds again, also when somebody has dealt with the first reminder", () => {
  const startAt = now + 15 * minute;
  const { id, reminders } = store.createCalendarEvent({ title: "评审", startAt, reminders: [{ triggerAt: now }] });
  store.acknowledgePlanningReminder(reminders[0]!.id);
  // Moved a minute earlier, the event would have its reminder in the past. The acknowledged one
  // stays at `now`, and nothing is pending.
  expect(store.updateCalendarEvent({ id, startAt: startAt - minute })!.reminders).toMatchObject([{ triggerAt: now }]);
  expect(store.nextPlanningReminderAt()).toBeUndefined();
  // The distance is now measured from the corrected start, minute 14, with the reminder at 0. The
  // new start is minute 75, so it reminds at 75 - 14 = 61, not at 60.
  store.updateCalendarEvent({ id, startAt: startAt + 60 * minute });
  expect(store.nextPlanningReminderAt()).toBe(now + 61 * minute);

  const today = new Date(2026, 4, 6).getTime();
  const todo = store.createTodo({ title: "a", dueAt: new Date(2026, 4, 7).getTime() });
  expect(triggersOf(store.updateTodo({ id: todo.id, dueAt: today })!)).toEqual([4 * 60]);
});

// The times go from nine tomorrow to nine today, which is already past at ten, and then to 18:00.
// The step in between must neither tell anything nor use up the reminder.
test("who chooses the day first, and then the hour, is not reminded in between, and in time then", () => {
  const hour = 60 * minute;
  const toldIn = '{"platform":"feishu","botId":"b","chatId":"c"}';
  const remindersAt = (startAt: number) => ({ startAt, reminders: [{ triggerAt: startAt - 15 * minute }] });
  const event = store.createCalendarEvent({ title: "评审", ...remindersAt(now + 23 * hour) });
  const todo = store.createTodo({ title: "a", dueAt: now + 23 * hour, toldIn });
  const chosen = { title: "b", dueAt: now + 23 * hour, reminders: [{ triggerAt: now + 22 * hour }] };
  const own = store.createTodo(chosen);
  const move = (time: number) => {
    store.updateCalendarEvent({ id: event.id, ...remindersAt(time) });
    for (const { id } of [todo, own]) store.updateTodo({ id, dueAt: time });
  };
  move(now - hour);
  expect(store.claimDuePlanningReminders()).toEqual([]);
  move(now + 8 * hour);
  const pending = [store.getCalendarEvent(event.id)!, store.getTodo(todo.id)!, store.getTodo(own.id)!].map((each) =>
    each.reminders.map(({ status, triggerAt }) => `${status} ${(triggerAt - now) / minute}`),
  );
  expect(pending).toEqual([["pending 465"], ["pending 480"], ["pending 420"]]);
  expect(store.getTodo(todo.id)!.reminders).toMatchObject([{ toldIn }]);
});

// Unlike a move to a later time, a move to an earlier one leaves the snooze in force: put off by
// 60 minutes at `now`, both are silent one millisecond before `now + hour` and come exactly then.
test("a reminder that was put off comes when it was asked for, also when its time is corrected to an earlier one", () => {
  const hour = 60 * minute;
  const remindersAt = (startAt: number) => ({ startAt, reminders: [{ triggerAt: startAt }] });
  const todo = store.createTodo({ title: "a", dueAt: now, reminders: [{ triggerAt: now }] });
  const event = store.createCalendarEvent({ title: "b", endAt: now + 5 * hour, ...remindersAt(now) });
  const [first, second] = store.claimDuePlanningReminders();
  store.snoozePlanningReminder(first!.id, 60);
  store.snoozePlanningReminder(second!.id, 60);
  store.updateTodo({ id: todo.id, dueAt: now - hour });
  store.updateCalendarEvent({ id: event.id, ...remindersAt(now - hour) });
  expect(store.claimDuePlanningReminders(now + hour - 1)).toEqual([]);
  expect(store.claimDuePlanningReminders(now + hour).map(({ targetTitle }) => targetTitle)).toEqual(["a", "b"]);

  // Once told, both can be moved to a later time and are pending again for it.
  store.updateTodo({ id: todo.id, dueAt: now + 2 * hour });
  store.updateCalendarEvent({ id: event.id, ...remindersAt(now + 2 * hour) });
  expect(store.nextPlanningReminderAt()).toBe(now + 2 * hour);
});

// The update names no chat, and its new reminder has to take over `toldIn` from before, or the
// chat would hear nothing of the moved event.
test("an event that was ordered in a chat reminds there, also when the person moves it at the computer", () => {
  const toldIn = '{"platform":"feishu","botId":"b","chatId":"c"}';
  const startAt = now + 60 * minute;
  const { id } = store.createCalendarEvent({ title: "见房东", startAt, reminders: [{ triggerAt: startAt }], toldIn });
  const moved = { startAt: startAt + minute, reminders: [{ triggerAt: startAt + minute }] };
  expect(store.updateCalendarEvent({ id, ...moved })!.reminders).toMatchObject([{ toldIn }]);
});

test("a reminder is told once, however late, and of an event that is long over it leaves by itself then", () => {
  store.createCalendarEvent({ title: "会", startAt: now, reminders: [{ triggerAt: now }] });
  store.createTodo({ title: "a", dueAt: now + minute });
  vi.setSystemTime(now + 20 * 60 * minute);
  // Listing does not claim. Both reminders are still there to be claimed at hour 25, and stay
  // listed after that, since nobody has acknowledged them.
  expect(store.listActivePlanningReminders()).toHaveLength(2);
  vi.setSystemTime(now + 25 * 60 * minute);
  expect(store.claimDuePlanningReminders()).toMatchObject([{ targetTitle: "会", startsAt: now }, { targetTitle: "a" }]);
  vi.setSystemTime(now + 72 * 60 * minute);
  expect(store.listActivePlanningReminders()).toHaveLength(2);
  vi.setSystemTime(now + 16 * 24 * 60 * minute);
  expect(store.listActivePlanningReminders()).toMatchObject([{ targetTitle: "a" }]);
});

test("whole days stay the days that they are in another time zone, and what has a time stays that moment", () => {
  const atHome = process.env["TZ"];
  onTestFinished(() => {
    // Values put into `process.env` become strings, so giving back `undefined` would set the zone
    // to the text "undefined". The variable has to be deleted instead.
    if (atHome === undefined) delete process.env["TZ"];
    else process.env["TZ"] = atHome;
  });
  // Computed anew in whichever zone is set at the moment of the call, so the same `day(8)` stands
  // for different timestamps before and after a change of `TZ`.
  const day = (date: number, hour = 0) => new Date(2026, 4, date, hour).getTime();
  process.env["TZ"] = "Asia/Shanghai";
  const path = join(mkdtempSync(join(tmpdir(), "riziro-planning-")), "planning.db");
  const older = createPlanningStore({ databasePath: () => path });
  older.createTodo({ title: "of an older version", dueAt: day(9) });
  older.closePlanningDatabase();
  const file = openDatabase(path);
  // Without this column the file looks as one that never noted the zone of its days. It is opened
  // next while the zone is still Shanghai, so its day can be read as a day there.
  for (const table of ["todos", "calendar_events"]) file.exec(`ALTER TABLE ${table} DROP COLUMN time_zone`);
  file.close();

  const travelling = createPlanningStore({ databasePath: () => path });
  travelling.createTodo({ title: "day", dueAt: day(8) });
  // Eight in Shanghai is 00:00 UTC. While the zone is UTC this moment looks just like a whole day,
  // and only what was noted when it was created can keep it from being moved along with the days.
  const meeting = travelling.createTodo({ title: "at eight, which is midnight in London", dueAt: day(8, 8) }).dueAt;
  travelling.createCalendarEvent({
    title: "出差",
    allDay: true,
    startAt: day(8),
    endAt: day(10),
    reminders: [{ triggerAt: day(8, 9) }],
  });
  // `day` is called inside, so that the days are compared in the current zone, while `meeting`
  // stays the number it was in Shanghai.
  const expectDays = () => {
    expect(travelling.listTodos().map(({ dueAt }) => dueAt)).toEqual(expect.arrayContaining([day(8), day(9), meeting]));
    const [trip] = travelling.listCalendarEvents();
    expect(trip).toMatchObject({ startAt: day(8), endAt: day(10), reminders: [{ triggerAt: day(8, 9) }] });
  };
  expectDays();
  process.env["TZ"] = "UTC";
  travelling.settleWholeDays();
  expectDays();
  // This time nobody calls `settleWholeDays` after the change of zone: opening the database has to
  // settle the days by itself.
  travelling.closePlanningDatabase();
  process.env["TZ"] = "America/New_York";
  expectDays();
  process.env["TZ"] = "Asia/Shanghai";
  travelling.settleWholeDays();
  expectDays();
  expect(meeting).toBe(day(8, 8));
  travelling.closePlanningDatabase();
});

test("a whole day keeps its date and its hour of the morning, also by way of places where midnight is missing", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("TZ", "Asia/Shanghai");
  // A function, as the timestamp differs by zone. Where midnight is skipped, `Date` gives a later
  // moment of that day, such as 01:00, and the store has to arrive at the same one.
  const day = () => new Date(2027, 3, 30).getTime();
  const todo = store.createTodo({ title: "交报告", dueAt: day() });
  const trip = store.createCalendarEvent({
    title: "出差",
    allDay: true,
    startAt: day(),
    endAt: new Date(2027, 4, 2).getTime(),
    reminders: [{ triggerAt: new Date(2027, 3, 30, 9).getTime() }],
  });
  // The zones follow one another without a return to the first, so an error made in one would be
  // carried into the next. Nine o'clock is looked for on the clock: where the day begins at 01:00,
  // nine hours after its start would be ten.
  for (const zone of ["Africa/Cairo", "Pacific/Apia", "America/Santiago"]) {
    vi.stubEnv("TZ", zone);
    store.settleWholeDays();
    const reminders = [{ triggerAt: new Date(2027, 3, 30, 9).getTime() }];
    expect(store.getTodo(todo.id)).toMatchObject({ dueAt: day(), reminders });
    expect(store.getCalendarEvent(trip.id)).toMatchObject({ startAt: day(), reminders });
  }
  vi.stubEnv("TZ", "America/New_York");
  store.settleWholeDays();
  // The day on which clocks go back.
  const longDay = new Date(2027, 10, 7).getTime();
  // The old end in May would lie before the new start, which is refused, so it is taken away in
  // the same update. That day has an additional hour before nine, so the reminder is 10 hours
  // after midnight; a fixed distance of 9 would give eight o'clock.
  store.updateCalendarEvent({ id: trip.id, startAt: longDay, endAt: null });
  expect(store.getCalendarEvent(trip.id)!.reminders[0]!.triggerAt).toBe(new Date(2027, 10, 7, 9).getTime());
});

test("a reminder is given once, and again when it was put off", () => {
  const todo = store.createTodo({ title: "写周报", dueAt: now + minute });
  const event = store.createCalendarEvent({ title: "gone", startAt: now, reminders: [{ triggerAt: now }] });
  // The event's reminder is due at this very moment and must go with it, or it would be claimed in
  // the next line.
  store.deleteCalendarEvent(event.id);
  expect(store.claimDuePlanningReminders()).toEqual([]);
  expect(store.nextPlanningReminderAt()).toBe(now + minute);
  vi.setSystemTime(now + minute);
  const [due] = store.claimDuePlanningReminders();
  expect(due).toMatchObject({ targetId: todo.id, targetTitle: "写周报", lastNotifiedAt: now + minute });
  // Claiming tells a reminder once, but it stays active until somebody puts it off or acknowledges
  // it.
  expect(store.claimDuePlanningReminders()).toEqual([]);
  expect(store.listActivePlanningReminders()).toHaveLength(1);

  // The longest delay is a week: 7 * 24 * 60 = 10080 minutes. One more is refused, and the
  // reminder stays as it was.
  expect(() => store.snoozePlanningReminder(due!.id, 10081)).toThrow("推迟分钟数必须在 1 到 10080 之间");
  // The delay counts from the moment of asking, minute 1, and not from `now`, hence 1 + 5 = 6.
  // Until then the reminder is not listed as active.
  expect(store.snoozePlanningReminder(due!.id, 5)).toMatchObject({ snoozedUntil: now + 6 * minute, origin: "manual" });
  expect(store.listActivePlanningReminders()).toEqual([]);
  vi.setSystemTime(now + 6 * minute);
  expect(store.claimDuePlanningReminders()).toHaveLength(1);
  store.acknowledgePlanningReminder(due!.id);
  expect(store.listActivePlanningReminders()).toEqual([]);
  // An acknowledged reminder cannot be put off any more: the answer is `undefined`, not an error.
  expect(store.snoozePlanningReminder(due!.id, 5)).toBeUndefined();
});

// The reminder of minute 60 is claimed while the clock shows minute 480. Once the clock is right
// again, that claim lies in the future and must not count, so the reminder is told at minute 60
// after all, and then only once.
test("a clock that was ahead for a while takes no reminder away", () => {
  store.createTodo({ title: "a", dueAt: now + 60 * minute });
  vi.setSystemTime(now + 480 * minute);
  expect(store.claimDuePlanningReminders()).toHaveLength(1);
  vi.setSystemTime(now);
  expect(store.claimDuePlanningReminders()).toEqual([]);
  expect(store.nextPlanningReminderAt()).toBe(now + 60 * minute);
  vi.setSystemTime(now + 60 * minute);
  expect(store.claimDuePlanningReminders()).toHaveLength(1);
  expect(store.claimDuePlanningReminders()).toEqual([]);
  expect(store.nextPlanningReminderAt()).toBeUndefined();
});

test("what comes from elsewhere once more is as it was changed last, with the reminders and tags of that time only", () => {
  const paths = ["office", "home"].map((name) => join(mkdtempSync(join(tmpdir(), "riziro-planning-")), name));
  const [office, home] = paths.map((path) => createPlanningStore({ databasePath: () => path }));
  let packages = 0;
  function bring(from = office!, to = home!): void {
    // Each copy needs a name of its own, because `VACUUM INTO` refuses a file that already holds
    // something. The first package, number 0, is kept for later under the name `first`.
    const copy = `${paths[0]}-${packages++}`;
    from.copyPlanningTo(copy);
    to.mergePlanningFrom(copy, new Map());
  }
  // Only what the merge may change is shown: the start, the tags and the minutes of the reminders.
  const shown = () =>
    home!.listCalendarEvents().map(({ startAt, tags, ...event }) => [startAt, tags, triggersOf(event)]);
  const startAt = now + 60 * minute;
  const { id: tag } = office!.createPlanningTag({ name: "急" });
  const reminders = [{ triggerAt: startAt - 15 * minute }];
  const event = office!.createCalendarEvent({ title: "评审", startAt, reminders, tagIds: [tag] });
  const todo = office!.createTodo({ title: "写周报", dueAt: startAt });
  bring();
  const first = `${paths[0]}-0`;

  // The clock has to go on, as the merge takes a row over only if its `updated_at` is greater than
  // the one here.
  vi.setSystemTime(now + minute);
  office!.updateCalendarEvent({ id: event.id, startAt: startAt + 120 * minute, tagIds: [] });
  office!.updateTodo({ id: todo.id, status: "completed" });
  bring();
  // The start is at 60 + 120 = 180 and the reminder 15 minutes before it, at 165. The tag and the
  // old reminder at 45 must be gone, not merely joined by the new ones.
  const moved = [[startAt + 120 * minute, [], [165]]];
  expect(shown()).toEqual(moved);
  expect(home!.getTodo(todo.id)).toMatchObject({ status: "completed", reminders: [{ status: "completed" }] });
  expect(home!.mergePlanningFrom(first, new Map())).toBe(0);
  expect(shown()).toEqual(moved);

  // Minute 60 + 105 = 165 is the time of the moved reminder. The other computer changes only the
  // notes, so the reminder's id and time stay, and the acknowledgement given here has to outlast
  // the newer event.
  vi.setSystemTime(startAt + 105 * minute);
  office!.updateCalendarEvent({ id: event.id, notes: "带上电脑" });
  home!.acknowledgePlanningReminder(home!.claimDuePlanningReminders()[0]!.id);
  bring();
  expect(home!.getCalendarEvent(event.id)).toMatchObject({
    notes: "带上电脑",
    reminders: [{ status: "acknowledged" }],
  });
  office!.closePlanningDatabase();
  home!.closePlanningDatabase();
});

test("nobody writes over what another window has changed", () => {
  const { id, updatedAt } = store.createTodo({ title: "a" });
  const changed = store.updateTodo({ id, title: "b", expectedUpdatedAt: updatedAt })!;
  // The date stands still between the two calls, so the store has to raise `updatedAt` by itself.
  // With equal values, the stale update below could not be told from a current one.
  expect(changed.updatedAt).toBeGreaterThan(updatedAt);
  const conflict = "日程已被其他窗口修改，请重新加载后再试";
  expect(() => store.updateTodo({ id, title: "c", expectedUpdatedAt: updatedAt })).toThrow(conflict);
  // Zero is refused as no valid timestamp, rather than being taken for "not given", which would
  // skip the comparison.
  expect(() => store.updateTodo({ id, expectedUpdatedAt: 0 })).toThrow("expectedUpdatedAt 必须是有效时间戳");
  expect(store.getTodo(id)!.title).toBe("b");

  const event = store.createCalendarEvent({ title: "会", startAt: now, endAt: now + minute });
  expect(() => store.updateCalendarEvent({ id: event.id, expectedUpdatedAt: event.updatedAt - 1 })).toThrow(conflict);
  // The new start is checked against the end that is already stored, though the update does not
  // mention it.
  expect(() => store.updateCalendarEvent({ id: event.id, startAt: now + 2 * minute })).toThrow("不能早于 startAt");
  expect(store.updateCalendarEvent({ id: "none" })).toBeUndefined();
});

test("an event's reminders are chosen anew, and what was dealt with does not come back", () => {
  const at = (minutes: number) => ({ triggerAt: now + minutes * minute });
  const event = store.createCalendarEvent({ title: "会", startAt: now, reminders: [at(0), at(5)] });
  store.acknowledgePlanningReminder(event.reminders[0]!.id);
  // Without an argument the key is left out, and the reminders stay as they are. An empty array is
  // truthy, so it is passed on and removes the pending ones.
  const pending = (reminders?: { triggerAt: number }[]) =>
    store
      .updateCalendarEvent({ id: event.id, ...(reminders && { reminders }) })!
      .reminders.filter(({ status }) => status === "pending")
      .map(({ triggerAt }) => (triggerAt - now) / minute);
  expect(pending()).toEqual([5]);
  // The reminder at 0 is asked for again but was acknowledged, so only 5 and 9 are pending.
  expect(pending([at(0), at(5), at(9)])).toEqual([5, 9]);
  expect(pending([at(9)])).toEqual([9]);
  expect(pending([])).toEqual([]);
});

test("todos and events are found by what they belong to, with all that belongs to them", () => {
  const group = store.createPlanningGroup({ scope: "todo", name: "Work" });
  const tag = store.createPlanningTag({ name: "急" });
  store.createTodo({ title: "later", workspaceId: "w", dueAt: now + 2 * minute });
  const first = store.createTodo(
    { title: "first", workspaceId: "w", dueAt: now + minute, groupId: group.id, tagIds: [tag.id], sessionId: "s" },
    "goal-1",
  );
  store.createTodo({ title: "own" });
  store.updateTodo({ id: store.createTodo({ title: "done", workspaceId: "w" }).id, status: "completed" });
  expect(first).toMatchObject({ id: "goal-1", group, tags: [tag], sessionLinks: [{ sessionId: "s" }] });
  expect(store.createTodo({ title: "again", workspaceId: "w" }, "goal-1")).toEqual(first);
  expect(() => store.createTodo({ title: "again" }, "goal-1")).toThrow("内部Todo工作区归属不匹配");
  const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title).join();
  // The order is that of the due times, not of creation: "first" was created after "later". The
  // completed one, without a due time, comes last.
  expect(titles(store.listTodos({ workspaceId: "w" }))).toBe("first,later,done");
  expect(titles(store.listTodos({ workspaceId: null }))).toBe("own");
  // The bound is included: "first" is due at exactly this moment.
  expect(titles(store.listTodos({ dueBefore: now + minute }))).toBe("first");
  expect(titles(store.listTodos({ status: "open", limit: 1 }))).toBe("first");

  const hour = 60 * minute;
  store.createCalendarEvent({ title: "long", startAt: now, endAt: now + 2 * hour, todoId: first.id, allDay: true });
  store.createCalendarEvent({ title: "moment", startAt: now });
  // An event counts if it reaches into the span: "long" began before it but ends within it, at
  // hour 2. "moment" has no end and is over at `now`. The upper bound is included, as the next
  // line shows.
  expect(titles(store.listCalendarEvents({ from: now + hour, to: now + 3 * hour }))).toBe("long");
  expect(titles(store.listCalendarEvents({ to: now }))).toBe("long,moment");

  store.deleteTodo(first.id);
  expect(store.listCalendarEvents()[0]).not.toHaveProperty("todoId");
  store.deletePlanningGroup("todo", group.id);
  expect(() => store.createTodo({ title: "x", groupId: group.id })).toThrow("Todo 分组不存在");
  expect(() => store.createPlanningTag({ name: "急" })).toThrow("“急”已存在");
});

test("what no calendar can show is refused in words, and takes no list along", () => {
  const nanoseconds = now * 1e6;
  expect(() => store.createTodo({ title: "a", dueAt: nanoseconds })).toThrow("Todo dueAt 必须是有效时间戳");
  // Microseconds are about 1.8e15, which `Date` could still hold, as it goes up to 8.64e15. The
  // store's limit is therefore narrower than that of `Date`.
  expect(() => store.createTodo({ title: "a", reminders: [{ triggerAt: now * 1e3 }] })).toThrow("有效时间戳");
  expect(() => store.createCalendarEvent({ title: "a", startAt: now, endAt: nanoseconds })).toThrow("有效时间戳");
  expect(() => store.createCalendarEvent({ title: "a", startAt: now, todoId: "none" })).toThrow("Todo 不存在");
  // A title of nothing but a NUL character counts as empty.
  expect(() => store.createTodo({ title: "\0" })).toThrow("Todo 标题不能为空");
  // Several of these calls had a title that was fine and failed on another value. None may have
  // stored a part of itself.
  expect(store.listTodos()).toEqual([]);
  expect(store.nextPlanningReminderAt()).toBeUndefined();
});

test("a file that is no database is set aside, and a failed write leaves nothing behind", () => {
  const path = join(mkdtempSync(join(tmpdir(), "riziro-planning-")), "planning.db");
  writeFileSync(path, "not a database at all, but longer than a header needs to be ".repeat(20));
  const anew = createPlanningStore({ databasePath: () => path });
  expect(anew.listTodos()).toEqual([]);
  expect(readdirSync(join(path, "..")).some((name) => name.startsWith("planning.db.damaged-"))).toBe(true);
  expect(() => anew.createTodo({ title: "a", reminders: [{ triggerAt: now }], sessionId: {} as string })).toThrow();
  expect(anew.listTodos()).toEqual([]);
  expect(anew.nextPlanningReminderAt()).toBeUndefined();
  anew.closePlanningDatabase();
});

test("a database that another program holds is refused soon, in words, and can be used afterwards", () => {
  const path = join(mkdtempSync(join(tmpdir(), "riziro-planning-")), "planning.db");
  const held = createPlanningStore({ databasePath: () => path });
  held.createTodo({ title: "a" });
  const other = openDatabase(path);
  // Takes the write lock and keeps it, while others may still read. That is why the list below
  // works although creating fails.
  other.exec("BEGIN IMMEDIATE");
  let refusal: unknown;
  const begun = performance.now();
  try {
    held.createTodo({ title: "b" });
  } catch (error) {
    refusal = error;
  }
  // A locked file is no damage: only SQLite's codes 11 and 26 are mended, and busy is 5. The error
  // reaches the caller, and the file is not replaced.
  expect(diskReason(refusal)).toBe("文件正被其他程序使用");
  expect(performance.now() - begun).toBeLessThan(5_000);
  expect(held.listTodos()).toHaveLength(1);
  // Closing the connection ends its open transaction and releases the lock.
  other.close();
  held.createTodo({ title: "b" });
  expect(held.listTodos()).toHaveLength(2);
  held.closePlanningDatabase();
});

test("a database that has lost its end gives back all the rest", () => {
  const path = join(folder, "planning.db");
  mkdirSync(folder, { recursive: true });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const open = () => createPlanningStore({ databasePath: () => path });
  const before = open();
  for (let count = 0; count < 100; count++) before.createTodo({ title: `t${count}`, notes: "n".repeat(200) });
  before.closePlanningDatabase();
  const newer = openDatabase(path);
  newer.exec("ALTER TABLE todos ADD COLUMN of_a_newer_version TEXT");
  newer.close();
  // First a whole page is cut off, then part of one from what the first round left. SQLite would
  // refuse the shortened file altogether, so it is first filled up with zeros to the size that its
  // header names. Only rows in the lost part may be missing.
  for (const lostBytes of [4096, 1000]) {
    truncateSync(path, statSync(path).size - lostBytes);
    const after = open();
    expect(after.listTodos().length).toBeGreaterThan(70);
    after.closePlanningDatabase();
  }
  vi.restoreAllMocks();
});

test("a damaged database gives back what it still holds, and the rest goes on without what is lost", () => {
  const path = join(folder, "planning.db");
  const open = () => createPlanningStore({ databasePath: () => path });
  mkdirSync(folder, { recursive: true });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const before = open();
  const group = before.createPlanningGroup({ scope: "todo", name: "工作" });
  const tag = before.createPlanningTag({ name: "急" });
  for (let count = 0; count < 400; count++) {
    before.createTodo({
      title: `t${count}`,
      notes: "n".repeat(200),
      groupId: group.id,
      tagIds: [tag.id],
      dueAt: now + minute,
    });
  }
  before.closePlanningDatabase();
  // Counted in pages of 4096 bytes, so that each overwritten block below covers exactly one page.
  const pages = statSync(path).size / 4096;
  let found = 0;
  for (const part of [0.3, 0.5, 0.7]) {
    const file = openSync(path, "r+");
    // Each round harms the file that the round before has mended, so the losses add up. Rows are
    // read from the front up to the damage and then from the back, and those met twice are ignored
    // on insertion.
    writeSync(file, Buffer.alloc(4096, 0xff), 0, 4096, Math.floor(pages * part) * 4096);
    closeSync(file);
    const after = open();
    const { length } = after.listTodos();
    expect(length).toBeGreaterThan(300);
    // The mended database must take changes too, not only be readable.
    expect(after.updateTodo({ id: after.listTodos()[0]!.id, title: "改了" })).toMatchObject({ title: "改了" });
    found = length;
    after.closePlanningDatabase();
  }
  expect(readdirSync(folder).filter((name) => name.includes("damaged")).length).toBeGreaterThan(0);
  renameSync(path, `${path}.mended`);
  const last = open();
  expect(last.listTodos()).toHaveLength(found);
  last.closePlanningDatabase();
  vi.restoreAllMocks();
});
