import type { Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { activeTabAtom, activeTabIdAtom, appModeAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { findSplitGroup, replaceSplitGroup } from "../tabs/split-groups";
import { isOnRightSurface, isSessionTab, mruKeyOf, ownerOf, type TabRecord } from "../tabs/tab-record";
import {
  foregroundTabIdAtom,
  hasRightSurfaceAtom,
  isRightSurfaceOpenAtom,
  roomWidthAtom,
  splitGroupsAtom,
} from "../tabs/work-surfaces";

const longestMru = 200;

/** Brings a tab into view, on the surface on which it stands. Null is a window without an active tab. */
export function activateTab(store: Store, tab: TabRecord | null): void {
  if (tab) store.set(activeMainViewAtom, "conversations");
  markActiveTab(store, tab);
}

/** Makes a tab the active one, also behind a page that covers the tabs and stays. */
export function markActiveTab(store: Store, tab: TabRecord | null): void {
  if (tab && isOnRightSurface(tab) && store.get(hasRightSurfaceAtom)) return showBeside(store, tab);
  store.set(activeTabIdAtom, tab?.id ?? null);
  if (!tab) return;
  if (isSessionTab(tab)) store.set(appModeAtom, tab.type);
  store.set(splitGroupsAtom, (groups) => {
    const group = findSplitGroup(groups, tab.id);
    return group && group.focusedTabId !== tab.id
      ? replaceSplitGroup(groups, group, { ...group, focusedTabId: tab.id })
      : groups;
  });
  markUsed(store, tab);
}

/** Work on the right is seen beside its session. */
function showBeside(store: Store, tab: TabRecord): void {
  const active = store.get(activeTabAtom);
  if (!active || active.sessionId !== tab.sessionId || isOnRightSurface(active)) {
    markActiveTab(store, ownerOf(store.get(tabsAtom), tab) ?? null);
  }
  store.set(isRightSurfaceOpenAtom, true);
  markUsed(store, tab);
}

/**
 * The window or its sidebar has another width. Work that has lost its place beside the tabs stays in front when somebody
 * works in it, and goes back once there is room again.
 */
export function fitTabsInto(store: Store, roomWidth: number): void {
  const usedId = store.get(foregroundTabIdAtom);
  store.set(roomWidthAtom, roomWidth);
  const used = store.get(tabsAtom).find(({ id }) => id === usedId);
  if (used && isOnRightSurface(used) && !store.get(hasRightSurfaceAtom)) return markActiveTab(store, used);
  const active = store.get(activeTabAtom);
  if (active && isOnRightSurface(active) && store.get(hasRightSurfaceAtom)) showBeside(store, active);
}

const markUsed = (store: Store, tab: TabRecord) => touchMru(store, mruKeyOf(tab));

/** Puts what was used just now before all else. */
export function touchMru(store: Store, used: string): void {
  store.set(tabMruAtom, (mru) => [used, ...mru.filter((key) => key !== used)].slice(0, longestMru));
}
