import type { Store } from "../core-target/core-target-atoms";
import { activeTabIdAtom, appModeAtom, tabMruAtom } from "../tabs/tab-atoms";
import { isSessionTab, type TabRecord } from "../tabs/tab-record";

const longestMru = 200;

/** Makes a tab the active one. Null is a window without an active tab. */
export function activateTab(store: Store, tab: TabRecord | null): void {
  store.set(activeTabIdAtom, tab?.id ?? null);
  if (!tab) return;
  if (isSessionTab(tab)) store.set(appModeAtom, tab.type);
  const { sessionId } = tab;
  store.set(tabMruAtom, (mru) => [sessionId, ...mru.filter((key) => key !== sessionId)].slice(0, longestMru));
}
