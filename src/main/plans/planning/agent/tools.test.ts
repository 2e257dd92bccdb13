/*
 * Runs the planning tools against a real planning store in a temporary folder, with the clock set
 * to 6 May 2026, 10:00 local time. A tool call goes through the tool's own schema, then its run,
 * and the JSON text that comes back is parsed for the assertions. Direct store calls beside it
 * prepare records or check what was really kept.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createPlanningStore } from "@riziro/storage/planning";
import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPlanningTools } from "./tools";

function start() {
  // Months count from zero, so 4 is May. Only Date is faked: real timers and promises go on
  // working for the awaited calls.
  vi.useFakeTimers({ now: new Date(2026, 4, 6, 10), toFake: ["Date"] });
  const folder = mkdtempSync(join(tmpdir(), "riziro-planning-"));
  const store = createPlanningStore({ databasePath: () => join(folder, "planning.db") });
  // The database is closed before its folder goes, as some systems refuse to delete a file that is
  // still open.
  onTestFinished(() => {
    store.closePlanningDatabase();
    rmSync(folder, { recursive: true });
    vi.useRealTimers();
  });
  const tools = createPlanningTools({ store, sessionId: "s", workspaceId: "w", orderedIn: () => undefined });
  /** As a model calls it: what it sends is checked first. */
  async function call(name: string, given: object) {
    const { input, run } = tools.find((tool) => tool.name === name)!;
    // A schema failure throws inside this async function, so a test sees it as a rejected call. A
    // signal made from an empty list never aborts.
    const { content } = await run(input.parse(given), { toolUseId: "call", signal: AbortSignal.any([]) });
    return JSON.parse((content[0] as { text: string }).text) as {
      todo: PlanningTodo;
      event: PlanningCalendarEvent;
      events: PlanningCalendarEvent[];
      todos: PlanningTodo[];
      omitted?: string;
    };
  }
  return { store, call };
}

test("what is planned lies ahead, also when another year or half of the day was meant", async () => {
  const { store, call } = start();
  // Last year, yesterday, two hours ago, and a coming Thursday that is labelled as Wednesday.
  for (const dueAt of ["2025-05-07 09:00", "2026-05-05", "2026-05-06 08:00", "2026-05-07 周三"])
    await expect(call("create_todo", { title: "交房租", dueAt })).rejects.toThrow(/已经过去|是周四/);
  // A date alone stands for the whole day, so today is accepted although its midnight is ten hours
  // past.
  expect((await call("create_todo", { title: "交房租", dueAt: "2026-05-06" })).todo.dueAt).toBe("2026-05-06 周三");
  expect(store.listTodos()).toHaveLength(1);
});

test("an event keeps the reminders that it has had, and is found on its day", async () => {
  const { store, call } = start();
  const [first, second] = ["2026-05-06 周三 10:30", "2026-05-06 周三 11:30"].map((triggerAt) => ({ triggerAt }));
  const event = { title: "开会", startAt: "2026-05-06 周三 12:00", reminders: [first] };
  const { id, updatedAt } = (await call("create_calendar_event", event)).event;
  // At 11:00 the 10:30 reminder has passed and the 11:30 one is still ahead. Sending both must
  // work, because the first is already in the record.
  vi.setSystemTime(new Date(2026, 4, 6, 11));
  const changes = { id, expectedUpdatedAt: updatedAt, reminders: [first, second] };
  expect((await call("update_calendar_event", changes)).event.reminders).toMatchObject([first, second]);
  expect(store.getCalendarEvent(id)!.reminders).toHaveLength(2);
  const day = { from: "2026-05-06", to: "2026-05-06" };
  expect((await call("list_calendar_events", day)).events).toMatchObject([{ startAt: event.startAt }]);
});

test("whole days are told as days, until the last one, and are over when that is", async () => {
  const { store, call } = start();
  const day = (date: number) => new Date(2026, 4, date).getTime();
  // The end is exclusive: this day ends at midnight on the 6th, so it is over by now and missing
  // from the list below.
  store.createCalendarEvent({ title: "昨天", startAt: day(5), endAt: day(6), allDay: true });
  // Without any length it still belongs to the day on which it stands, so a list from today has
  // it.
  store.createCalendarEvent({ title: "零点", startAt: day(6), endAt: day(6) });
  const trip = { title: "出差", startAt: "2026-05-05 周二", endAt: "2026-05-07 周四" };
  const { id, updatedAt } = (await call("create_calendar_event", { ...trip, allDay: true })).event;
  expect((await call("list_calendar_events", {})).events).toMatchObject([trip, { title: "零点" }]);
  // What an agent has read it can write.
  await call("update_calendar_event", { id, expectedUpdatedAt: updatedAt, ...trip });
  // The written last day is the 7th, and the stored end is the midnight after it, day(8): three
  // whole days.
  expect(store.getCalendarEvent(id)).toMatchObject({ startAt: day(5), endAt: day(8) });
});

test("what is at the last moment of a list is in it", async () => {
  const { call } = start();
  const at = "2026-05-07 18:00";
  await call("create_todo", { title: "交表", dueAt: at });
  await call("create_calendar_event", { title: "碰头", startAt: at });
  expect((await call("list_todos", { dueBefore: at })).todos).toMatchObject([{ title: "交表" }]);
  expect((await call("list_todos", { dueBefore: "2026-05-06" })).todos).toEqual([]);
  // Both ends of a range are included, so a range of a single moment finds what starts just then.
  expect((await call("list_calendar_events", { from: at, to: at })).events).toMatchObject([{ title: "碰头" }]);
});

test("a long life hides neither tomorrow nor what was done last, and what a list leaves out is said", async () => {
  const { store, call } = start();
  const day = (date: number) => new Date(2026, 4, date, 9).getTime();
  for (let count = 0; count < 510; count++) {
    // The last one, with count 509, falls on day -1 of May, which is 29 April. So the whole series
    // is past.
    store.createCalendarEvent({ title: `old ${count}`, startAt: day(count - 510) });
    vi.setSystemTime(day(6) + count * 1000);
    store.updateTodo({ id: store.createTodo({ title: `todo ${count}`, dueAt: day(count) }).id, status: "completed" });
  }
  store.createCalendarEvent({ title: "tomorrow", startAt: day(7) });
  const upcoming = await call("list_calendar_events", {});
  expect(upcoming.events).toMatchObject([{ title: "tomorrow" }]);
  expect(upcoming).not.toHaveProperty("omitted");
  expect((await call("list_calendar_events", { to: "2026-05-01", limit: 1 })).events[0]!.title).toBe("old 509");
  const done = await call("list_todos", { status: "completed" });
  expect(done.todos[0]!.title).toBe("todo 509");
  expect(done.omitted).toContain("另有 10 条没有列出");
});
