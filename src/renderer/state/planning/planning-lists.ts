/*
 * Holds the planning data of the selected Core in atoms and keeps it current. Each list is
 * described once by `listOf`, which says how to read it, how to work a single change into it and
 * how to empty it; `follow` ties such a description to the host. A change that brings its item is
 * merged in place where the list can do so, and otherwise the list is read anew. `followPlanning`
 * runs the lists that are needed all the time and empties everything when their owner goes, while
 * `followWholeCalendar` runs the long one on its own.
 */
import { addDays } from "@riziro/shared/calendar-day";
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
import { todayAtom } from "./today";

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

/** Groups that nobody has put in order stand by their names. */
const inOrder = (one: PlanningGroup, other: PlanningGroup) => one.sortOrder - other.sortOrder || byName(one, other);

/**
 * Reminders are left out because no list here holds them.
 */
type Resource = Exclude<NonNullable<PlanningChange["resources"]>[number], "reminders">;

type ChangedItem = NonNullable<PlanningChange["item"]>;

interface List {
  resource: Resource;
  /**
   * Reading and showing are apart: the result writes the atom only when it is called, so a read
   * that is no longer wanted can be dropped.
   */
  load(store: Store): Promise<() => void>;
  /** The list with what has changed in it. Undefined: it must be read anew. */
  changed(store: Store, item: ChangedItem): (() => void) | undefined;
  clear(store: Store): void;
}

const lists = [
  listOf("todos", todosAtom, () => desktopAPI.listTodos(), { changed: withTodo }),
  listOf(
    "calendar_events",
    todaysEventsAtom,
    (store) => {
      // Taken at each read, so a reload after midnight asks for the new day.
      const today = store.get(todayAtom);
      return desktopAPI.listCalendarEvents({ from: today, to: addDays(today, 1) });
    },
    {
      changed: (events, item, store) => {
        const today = store.get(todayAtom);
        return withEvent(events, item, { from: today, to: addDays(today, 1) });
      },
    },
  ),
  listOf("todo_groups", todoGroupsAtom, () => desktopAPI.listPlanningGroups("todo"), { order: inOrder }),
  listOf("calendar_groups", calendarGroupsAtom, () => desktopAPI.listPlanningGroups("calendar"), { order: inOrder }),
  listOf("tags", planningTagsAtom, () => desktopAPI.listPlanningTags(), { order: byName }),
];
/**
 * Kept out of `lists`, so that `followPlanning` neither loads it nor waits for it before it calls
 * the planning read.
 */
const wholeCalendar = listOf("calendar_events", calendarEventsAtom, () => desktopAPI.listCalendarEvents(), {
  changed: (events, item) => withEvent(events, item),
});

function listOf<Item>(
  resource: Resource,
  list: WritableAtom<readonly Item[], [readonly Item[]], void>,
  load: (store: Store) => Promise<Item[]>,
  {
    order,
    changed = () => undefined,
  }: {
    order?: (one: Item, other: Item) => number;
    /**
     * Without this function each change leads to a new read, as with groups and tags.
     */
    changed?(items: readonly Item[], item: ChangedItem, store: Store): readonly Item[] | undefined;
  } = {},
): List {
  return {
    resource,
    async load(store) {
      const loaded = await load(store);
      // Sorts the freshly loaded array itself. Without an order the host's own order stays, and
      // `placed` relies on it to agree with `byState` or `byStart`.
      const items = order ? loaded.sort(order) : loaded;
      return () => store.set(list, items);
    },
    changed(store, item) {
      const next = changed(store.get(list), item, store);
      return next && (() => store.set(list, next));
    },
    clear: (store) => store.set(list, []),
  };
}

function withTodo(todos: readonly PlanningTodo[], item: ChangedItem): readonly PlanningTodo[] | undefined {
  if ("deletedId" in item) return todos.filter(({ id }) => id !== item.deletedId);
  return "todo" in item ? placed(todos, item.todo, byState) : undefined;
}

function withEvent(
  events: readonly PlanningCalendarEvent[],
  item: ChangedItem,
  { from, to } = { from: -Infinity, to: Infinity },
): readonly PlanningCalendarEvent[] | undefined {
  if ("deletedId" in item) {
    // An event of a todo that is gone belongs to none.
    if (events.some(({ todoId }) => todoId === item.deletedId)) return undefined;
    return events.filter(({ id }) => id !== item.deletedId);
  }
  if (!("event" in item)) return undefined;
  const { event } = item;
  // Both ends count, so an event that starts exactly at `to` is kept; the count of today's events
  // is stricter. One without an end is measured by its start.
  const isInside = (event.endAt ?? event.startAt) >= from && event.startAt <= to;
  // An event that was moved out of the range must also leave the list, not merely stay unplaced.
  return isInside ? placed(events, event, byStart) : events.filter(({ id }) => id !== event.id);
}

/**
 * Expects `items` to be sorted by `order` already and returns a new array, leaving the old one
 * untouched.
 */
function placed<Item extends { id: string }>(
  items: readonly Item[],
  item: Item,
  order: (one: Item, other: Item) => number,
): Item[] {
  // The former version goes first, so an edited item is not there twice and can move to another
  // place.
  const others = items.filter(({ id }) => id !== item.id);
  // Goes before the first item that it strictly precedes, thus behind its equals: due at 5 among
  // 4, 5 and 9, it lands at index 2. If it precedes none, -1 sends it to the end.
  const place = others.findIndex((other) => order(item, other) < 0);
  return others.toSpliced(place < 0 ? others.length : place, 0, item);
}

const LAST = Number.MAX_SAFE_INTEGER;
const byState = (one: PlanningTodo, other: PlanningTodo) =>
  Number(one.status === "completed") - Number(other.status === "completed") ||
  (one.dueAt ?? LAST) - (other.dueAt ?? LAST) ||
  other.updatedAt - one.updatedAt;
/**
 * The time of creation settles equal starts, the older event first.
 */
const byStart = (one: PlanningCalendarEvent, other: PlanningCalendarEvent) =>
  one.startAt - other.startAt || one.createdAt - other.createdAt;

/** Keeps the lists as the selected Core has them; returns the end of it. */
export const followPlanning = (store: Store): (() => void) =>
  followOwner(
    store,
    () => {
      // Such a Core is never asked: the person is told, and the lists stay empty rather than show
      // data of another.
      if (!hasPlanning(store)) {
        toast.error("当前 Core 尚不支持任务/日程，请更新 Core；未读取本机数据", { id: "core-planning-unavailable" });
        return () => {};
      }
      // Made anew for each owner, so the lists of a former one do not count as read.
      const unread = new Set(lists);
      const releases = lists.map((list) =>
        follow(store, list, () => {
          // Runs after later reads too, where deleting again changes nothing.
          unread.delete(list);
          if (unread.size === 0) store.set(isPlanningReadAtom, true);
        }),
      );
      return () => releases.forEach((release) => release());
    },
    () => {
      // The flag falls before the lists are emptied, so empty lists are not taken for ones that
      // were read. The whole calendar is emptied here as well, since its own follower does not do
      // it.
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
  // The local Core needs no capability. For another one a missing target or a missing list of
  // capabilities means no.
  return core.currentId === "local" || currentTarget(core)?.capabilities?.includes("planning") === true;
}

function follow(store: Store, { resource, load, changed }: List, onRead = () => {}): () => void {
  return followHost<() => void>({
    name: "任务/日程",
    load: () => load(store),
    subscribe(_, reload, adjust) {
      const releases = [
        // Midnight changes which events are today's.
        store.sub(todayAtom, reload),
        desktopAPI.onPlanningChanged(({ resources, item }) => {
          // A change that names no resources may concern any list, so it passes.
          if (resources && !resources.includes(resource)) return;
          // What has changed is worked out inside the callback, from the list as it is when that
          // runs, not as it was when the message came.
          adjust(() => {
            const show = item && changed(store, item);
            if (show) show();
            else reload();
          });
        }),
      ];
      return () => releases.forEach((release) => release());
    },
    take(show) {
      // Shown before `onRead`, so the lists are filled by the time the planning is called read.
      show();
      onRead();
    },
    failed: (error) => toast.error("任务/日程加载失败", { id: "planning-lists", description: failureText(error) }),
  });
}
