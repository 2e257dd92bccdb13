import type {
  PlanningCalendarEvent,
  PlanningChange,
  PlanningGroup,
  PlanningTag,
  PlanningTodo,
} from "@riziro/shared/messages";
import { atom, type WritableAtom } from "jotai";
import { byName } from "../../lib/by-name";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { toast } from "../../lib/toast";
import { currentTarget } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { followOwner } from "../core-target/follow-owner";
import { addDays, todayAtom } from "./today";

/** In the host's order: open ones first, then by their time. */
export const todosAtom = atom<readonly PlanningTodo[]>([]);
/** Those that touch today, for who only counts them. */
export const todaysEventsAtom = atom<readonly PlanningCalendarEvent[]>([]);
/** By their start. After some years they are thousands: they are followed while the planning centre is open. */
export const calendarEventsAtom = atom<readonly PlanningCalendarEvent[]>([]);
export const todoGroupsAtom = atom<readonly PlanningGroup[]>([]);
export const calendarGroupsAtom = atom<readonly PlanningGroup[]>([]);
export const planningTagsAtom = atom<readonly PlanningTag[]>([]);
/** False until all of them have been read. */
export const isPlanningReadAtom = atom(false);

/** Those that nobody has put in order stand by their names. */
const inOrder = (one: PlanningGroup, other: PlanningGroup) => one.sortOrder - other.sortOrder || byName(one, other);

type Resource = Exclude<NonNullable<PlanningChange["resources"]>[number], "reminders">;

interface List {
  resource: Resource;
  load(store: Store): Promise<() => void>;
  clear(store: Store): void;
}

const lists = [
  listOf("todos", todosAtom, () => desktopAPI.listTodos()),
  listOf("calendar_events", todaysEventsAtom, (store) => {
    const today = store.get(todayAtom);
    return desktopAPI.listCalendarEvents({ from: today, to: addDays(today, 1) });
  }),
  listOf("todo_groups", todoGroupsAtom, () => desktopAPI.listPlanningGroups("todo"), inOrder),
  listOf("calendar_groups", calendarGroupsAtom, () => desktopAPI.listPlanningGroups("calendar"), inOrder),
  listOf("tags", planningTagsAtom, () => desktopAPI.listPlanningTags(), byName),
];
const wholeCalendar = listOf("calendar_events", calendarEventsAtom, () => desktopAPI.listCalendarEvents());

function listOf<Item>(
  resource: Resource,
  list: WritableAtom<readonly Item[], [readonly Item[]], void>,
  load: (store: Store) => Promise<Item[]>,
  order?: (one: Item, other: Item) => number,
): List {
  return {
    resource,
    async load(store) {
      const loaded = await load(store);
      const items = order ? loaded.sort(order) : loaded;
      return () => store.set(list, items);
    },
    clear: (store) => store.set(list, []),
  };
}

/** Keeps the lists as the selected Core has them; returns the end of it. */
export const followPlanning = (store: Store): (() => void) =>
  followOwner(
    store,
    () => {
      if (!hasPlanning(store)) {
        toast.error("当前 Core 尚不支持任务/日程，请更新 Core；未读取本机数据", { id: "core-planning-unavailable" });
        return () => {};
      }
      const unread = new Set(lists);
      const releases = lists.map((list) =>
        follow(store, list, () => {
          unread.delete(list);
          if (unread.size === 0) store.set(isPlanningReadAtom, true);
        }),
      );
      return () => releases.forEach((release) => release());
    },
    () => {
      store.set(isPlanningReadAtom, false);
      for (const { clear } of [...lists, wholeCalendar]) clear(store);
    },
  );

/** Keeps `calendarEventsAtom` in the same way. What it had when it was last followed shows until it has been read. */
export const followWholeCalendar = (store: Store): (() => void) =>
  followOwner(
    store,
    () => (hasPlanning(store) ? follow(store, wholeCalendar) : () => {}),
    () => {},
  );

function hasPlanning(store: Store): boolean {
  const core = store.get(coreTargetStateAtom);
  return core.currentId === "local" || currentTarget(core)?.capabilities?.includes("planning") === true;
}

function follow(store: Store, { resource, load }: List, onRead = () => {}): () => void {
  return followHost<() => void>({
    name: "任务/日程",
    load: () => load(store),
    subscribe(_, reload) {
      const releases = [
        // Midnight changes which events are today's.
        store.sub(todayAtom, reload),
        desktopAPI.onPlanningChanged(({ resources }) => {
          if (!resources || resources.includes(resource)) reload();
        }),
      ];
      return () => releases.forEach((release) => release());
    },
    take(show) {
      show();
      onRead();
    },
    failed: (error) => toast.error("任务/日程加载失败", { id: "planning-lists", description: failureText(error) }),
  });
}
