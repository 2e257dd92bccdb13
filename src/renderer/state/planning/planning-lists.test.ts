// @vitest-environment node
import type { CoreTargetSnapshot } from "@riziro/shared";
import type { PlanningChange, PlanningTodo } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { coreTargetStateAtom } from "../core-target/core-target-atoms";
import { calendarEventsAtom, followPlanning, followWholeCalendar, planningTagsAtom, todosAtom } from "./planning-lists";

/**
 * Hoisted, because the mock factories run before the imports and could not reach an ordinary
 * constant of this module.
 */
const host = vi.hoisted(() => ({
  asked: [] as string[],
  notices: [] as string[],
  listeners: new Set<(change: PlanningChange) => void>(),
}));
vi.mock("../../lib/desktop-api", () => {
  // Each read notes its name and yields one item whose id is that name, so a test can see what was
  // asked and later delete it.
  const list = (name: string) => async () => (host.asked.push(name), [{ id: name }]);
  return {
    desktopAPI: {
      listTodos: list("todos"),
      // Only the list of today's events passes a range, which tells its reads from those of the
      // whole calendar.
      listCalendarEvents: (query?: object) => list(query ? "today" : "events")(),
      listPlanningGroups: (scope: string) => list(`${scope} groups`)(),
      listPlanningTags: list("tags"),
      onPlanningChanged(listener: (change: PlanningChange) => void) {
        host.listeners.add(listener);
        return () => host.listeners.delete(listener);
      },
    },
  };
});
vi.mock("sonner", () => ({ toast: { error: (text: string) => host.notices.push(text) } }));

/**
 * The second target is connected but does not list "planning" among its capabilities.
 */
const targets = [
  { id: "local", kind: "local", status: "connected" },
  { id: "old", kind: "remote", status: "connected", coreId: "old", capabilities: ["sessions"] },
];
const at = (currentId: string, generation: number) =>
  ({ currentId, generation, targets }) as unknown as CoreTargetSnapshot;

test("the lists are those of the chosen Core, and one without planning is named once", async () => {
  vi.stubGlobal("window", Object.assign(new EventTarget(), { setTimeout }));
  const store = createStore();
  store.set(coreTargetStateAtom, at("local", 1));
  const end = followPlanning(store);
  await vi.waitFor(() => expect(store.get(planningTagsAtom)).toHaveLength(1));
  // The reads may start in any order, hence the sort. "events" is absent: the whole calendar is
  // not followed yet.
  expect(host.asked.sort()).toEqual(["calendar groups", "tags", "today", "todo groups", "todos"]);

  host.asked = [];
  host.listeners.forEach((tell) => tell({ resources: ["tags"] } as PlanningChange));
  // Checked without waiting: the read starts while the change is being told, and the other lists
  // ignore a change that names only tags.
  expect(host.asked).toEqual(["tags"]);

  host.asked = [];
  store.set(coreTargetStateAtom, at("old", 2));
  // The same Core and generation once more must not bring a second notice.
  store.set(coreTargetStateAtom, at("old", 2));
  expect(host.notices).toEqual(["当前 Core 尚不支持任务/日程，请更新 Core；未读取本机数据"]);
  expect([store.get(todosAtom), host.asked]).toEqual([[], []]);

  store.set(coreTargetStateAtom, at("local", 3));
  await vi.waitFor(() => expect(store.get(todosAtom)).toHaveLength(1));

  host.asked = [];
  const todo = { id: "new", status: "open", dueAt: 5, updatedAt: 1 } as PlanningTodo;
  const tellItem = (item: PlanningChange["item"]) =>
    host.listeners.forEach((tell) => tell({ resources: ["todos", "reminders"], ...(item && { item }) }));
  for (const one of [todo, { ...todo, id: "done", status: "completed" }, { ...todo, id: "first", dueAt: 4 }]) {
    tellItem({ todo: one as PlanningTodo });
  }
  tellItem({ deletedId: "todos" });
  expect(store.get(todosAtom).map(({ id }) => id)).toEqual(["first", "new", "done"]);
  // Changes that carry their item are worked into the list, without a new read.
  expect(host.asked).toEqual([]);

  const leavePlanning = followWholeCalendar(store);
  await vi.waitFor(() => expect(store.get(calendarEventsAtom)).toHaveLength(1));
  leavePlanning();
  host.asked = [];
  host.listeners.forEach((tell) => tell({ resources: ["calendar_events"] } as PlanningChange));
  // Once the whole calendar is left, the same change reaches only the list of today's events.
  expect(host.asked).toEqual(["today"]);
  end();
  expect(host.listeners.size).toBe(0);
});
