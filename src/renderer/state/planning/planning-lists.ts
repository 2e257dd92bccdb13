import type {
  PlanningCalendarEvent,
  PlanningChange,
  PlanningGroup,
  PlanningTag,
  PlanningTodo,
} from "@riziro/shared/messages";
import { atom, type WritableAtom } from "jotai";
import { toast } from "sonner";
import { byName } from "../../lib/by-name";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { currentTarget } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { followOwner } from "../core-target/follow-owner";

/** In the host's order: open ones first, then by their time. */
export const todosAtom = atom<readonly PlanningTodo[]>([]);
/** By their start. */
export const calendarEventsAtom = atom<readonly PlanningCalendarEvent[]>([]);
export const todoGroupsAtom = atom<readonly PlanningGroup[]>([]);
export const calendarGroupsAtom = atom<readonly PlanningGroup[]>([]);
export const planningTagsAtom = atom<readonly PlanningTag[]>([]);
/** False until all of them have been read. */
export const isPlanningReadAtom = atom(false);

/** Those that nobody has put in order stand by their names. */
const inOrder = (one: PlanningGroup, other: PlanningGroup) => one.sortOrder - other.sortOrder || byName(one, other);

type Resource = Exclude<NonNullable<PlanningChange["resources"]>[number], "reminders">;

const lists = {
  todos: listOf(todosAtom, () => desktopAPI.listTodos()),
  calendar_events: listOf(calendarEventsAtom, () => desktopAPI.listCalendarEvents()),
  todo_groups: listOf(todoGroupsAtom, () => desktopAPI.listPlanningGroups("todo"), inOrder),
  calendar_groups: listOf(calendarGroupsAtom, () => desktopAPI.listPlanningGroups("calendar"), inOrder),
  tags: listOf(planningTagsAtom, () => desktopAPI.listPlanningTags(), byName),
} satisfies Record<Resource, unknown>;

function listOf<Item>(
  list: WritableAtom<readonly Item[], [readonly Item[]], void>,
  load: () => Promise<Item[]>,
  order?: (one: Item, other: Item) => number,
): { load(): Promise<(store: Store) => void>; clear(store: Store): void } {
  return {
    async load() {
      const loaded = await load();
      const items = order ? loaded.sort(order) : loaded;
      return (store) => store.set(list, items);
    },
    clear: (store) => store.set(list, []),
  };
}

/** Keeps the lists as the selected Core has them; returns the end of it. */
export const followPlanning = (store: Store): (() => void) =>
  followOwner(
    store,
    () => follow(store),
    () => {
      store.set(isPlanningReadAtom, false);
      for (const { clear } of Object.values(lists)) clear(store);
    },
  );

function follow(store: Store): () => void {
  const core = store.get(coreTargetStateAtom);
  if (core.currentId !== "local" && !currentTarget(core)?.capabilities?.includes("planning")) {
    toast.error("当前 Core 尚不支持任务/日程，请更新 Core；未读取本机数据", { id: "core-planning-unavailable" });
    return () => {};
  }
  const unread = new Set(Object.keys(lists));
  const releases = Object.entries(lists).map(([resource, { load }]) =>
    followHost<(store: Store) => void>({
      name: "任务/日程",
      load,
      subscribe: (_, reload) =>
        desktopAPI.onPlanningChanged(({ resources }) => {
          if (!resources || resources.includes(resource as Resource)) reload();
        }),
      take(show) {
        show(store);
        unread.delete(resource);
        if (unread.size === 0) store.set(isPlanningReadAtom, true);
      },
      failed: (error) => toast.error("任务/日程加载失败", { id: "planning-lists", description: failureText(error) }),
    }),
  );
  return () => releases.forEach((release) => release());
}
