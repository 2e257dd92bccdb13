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
import { coreKey, currentTarget, isCoreReady } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";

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
export function followPlanning(store: Store): () => void {
  let served: string | undefined;
  let releases: (() => void)[] = [];

  function begin(): void {
    const core = store.get(coreTargetStateAtom);
    const key = `${coreKey(core)}:${core.generation}:${isCoreReady(core)}`;
    if (key === served) return;
    served = key;
    releases.forEach((release) => release());
    store.set(isPlanningReadAtom, false);
    for (const { clear } of Object.values(lists)) clear(store);
    const unread = new Set(Object.keys(lists));
    const isServed = core.currentId === "local" || currentTarget(core)?.capabilities?.includes("planning") === true;
    if (isCoreReady(core) && !isServed) {
      toast.error("当前 Core 尚不支持任务/日程，请更新 Core；未读取本机数据", { id: "core-planning-unavailable" });
    }
    releases =
      !isCoreReady(core) || !isServed
        ? []
        : Object.entries(lists).map(([resource, { load }]) =>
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
              failed: (error) =>
                toast.error("任务/日程加载失败", { id: "planning-lists", description: failureText(error) }),
            }),
          );
  }

  const unsubscribe = store.sub(coreTargetStateAtom, begin);
  begin();
  return () => {
    unsubscribe();
    releases.forEach((release) => release());
  };
}
