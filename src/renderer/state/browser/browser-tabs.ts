import type { BrowserPageProjection } from "@riziro/shared/messages";
import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor, type TabRecord } from "../tabs/tab-record";
import { browserSessionStatesAtom } from "./browser-states";

export function applyBrowserSessionState(store: Store, state: BrowserPageProjection): void {
  store.set(browserSessionStatesAtom, (states) => {
    const next = new Map(states);
    if (state.tabs.length > 0) next.set(state.sessionId, state);
    else next.delete(state.sessionId);
    return next;
  });
  store.set(tabsAtom, (tabs) => syncSessionBrowserTabs(tabs, state.sessionId, state));
}

/** Gives every page of the session a tab with its title, and takes those of pages that are gone. */
export function syncSessionBrowserTabs(
  tabs: readonly TabRecord[],
  sessionId: string,
  { tabs: pages }: Pick<BrowserPageProjection, "tabs">,
): readonly TabRecord[] {
  const isGone = (tab: TabRecord) =>
    tab.type === "browser" && tab.sessionId === sessionId && !pages.some(({ tabId }) => tabId === tab.browserTabId);
  const kept = tabs.some(isGone) ? tabs.filter((tab) => !isGone(tab)) : tabs;
  return pages.reduce((before, { tabId, title: named }) => {
    const title = named || "新建标签页";
    const known = before.find(({ id }) => id === browserTabIdFor(sessionId, tabId));
    if (known) return known.title === title ? before : before.map((tab) => (tab === known ? { ...tab, title } : tab));
    return openTab(before, { type: "browser", sessionId, title, browserTabId: tabId, workSurface: "right" }).tabs;
  }, kept);
}
