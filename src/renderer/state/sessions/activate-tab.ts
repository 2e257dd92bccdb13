import type { Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { activeTabIdAtom, appModeAtom, tabMruAtom } from "../tabs/tab-atoms";
import { isSessionTab, mruKeyOf, type TabRecord } from "../tabs/tab-record";

const longestMru = 200;

/** Puts a tab in front. Null is a window without an active tab. */
export function activateTab(store: Store, tab: TabRecord | null): void {
  if (tab) store.set(activeMainViewAtom, "conversations");
  markActiveTab(store, tab);
}

/** Makes a tab the active one, also behind a page that covers the tabs and stays. */
export function markActiveTab(store: Store, tab: TabRecord | null): void {
  store.set(activeTabIdAtom, tab?.id ?? null);
  if (!tab) return;
  if (isSessionTab(tab)) store.set(appModeAtom, tab.type);
  const used = mruKeyOf(tab);
  store.set(tabMruAtom, (mru) => [used, ...mru.filter((key) => key !== used)].slice(0, longestMru));
}
