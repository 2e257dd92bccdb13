import { desktopAPI } from "../../lib/desktop-api";
import { hasWritten } from "../../lib/hands";
import type { Store } from "../core-target/core-target-atoms";
import { markActiveTab } from "../sessions/activate-tab";
import { closeTabsOf } from "../sessions/close-tabs-of";
import { moveTabToWorkSurface, showOnRightSurface } from "../tabs/move-work-tab";
import { openTab } from "../tabs/open-tab";
import { findSplitGroup, replaceTabInSplitGroup } from "../tabs/split-groups";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor, isOnRightSurface, ownerOf, type TabRecord } from "../tabs/tab-record";
import { foregroundTabIdAtom, frontSessionIdAtom, selectedRightTabAtom, splitGroupsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom, toldBrowserStatesAtom, type BrowserSessionState } from "./browser-states";
import { showPage } from "./show-page";

/** The host has told what the browser of a session shows. */
export function applyBrowserSessionState(store: Store, state: BrowserSessionState): void {
  const previous = store.get(browserSessionStatesAtom).get(state.sessionId);
  store.set(toldBrowserStatesAtom, (states) => new Map(states).set(state.sessionId, state));
  followPages(store);
  if (store.get(frontSessionIdAtom) === state.sessionId && previous) followNewPage(store, state, previous);
}

/** For tabs that a reload has brought back: the host tells only of changes. */
export async function readBrowserState(store: Store, sessionId: string): Promise<void> {
  const state = await desktopAPI.getAgentBrowserState(sessionId);
  const noPages = { sessionId, activeTabId: null, agentTabId: null, tabs: [], trace: [] };
  applyBrowserSessionState(store, state ?? noPages);
}

/**
 * Gives the pages of every session tabs, and takes those of pages that are gone. Pages whose conversation is not open
 * here wait for it: else a session that has just been closed or moved would come back with them.
 */
export function followPages(store: Store): void {
  const states = store.get(browserSessionStatesAtom);
  for (const sessionId of store.get(toldBrowserStatesAtom).keys()) {
    const tabs = store.get(tabsAtom);
    const owner = ownerOf(tabs, { sessionId });
    if (!owner) continue;
    const next = syncSessionBrowserTabs(tabs, sessionId, states.get(sessionId) ?? { tabs: [] });
    const gone = tabs.filter(({ id }) => !next.some((tab) => tab.id === id)).map(({ id }) => id);
    const hadKeys = gone.includes(store.get(foregroundTabIdAtom) ?? "");
    if (gone.length > 0) {
      const activeTabId = store.get(activeTabIdAtom) ?? "";
      const isPaired = findSplitGroup(store.get(splitGroupsAtom), activeTabId) !== undefined;
      if (gone.includes(activeTabId) && !isPaired) markActiveTab(store, owner);
      closeTabsOf(store, gone, { isHandedOver: true });
    }
    if (next !== tabs) store.set(tabsAtom, next);
    // A page that has done its work closes itself, and the person goes on in the one from which they came. What they were
    // just writing was meant for the former one.
    const remaining = store.get(selectedRightTabAtom);
    if (hadKeys && remaining?.type === "browser") showPage(store, remaining.id, { takesKeys: !hasWritten() });
  }
}

/** Answers the same list when nothing has changed. */
function syncSessionBrowserTabs(
  tabs: readonly TabRecord[],
  sessionId: string,
  { tabs: pages }: Pick<BrowserSessionState, "tabs">,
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

/** A page has opened another one, which takes its place. The one that it was opened from stays a tab. */
function followNewPage(store: Store, state: BrowserSessionState, previous: BrowserSessionState): void {
  const { sessionId, activeTabId } = state;
  const isNew = activeTabId !== null && !previous.tabs.some(({ tabId }) => tabId === activeTabId);
  if (!isNew || previous.activeTabId === null) return;
  const tabs = store.get(tabsAtom);
  const tabOf = (pageId: string) => tabs.find(({ id }) => id === browserTabIdFor(sessionId, pageId));
  const [opener, opened] = [tabOf(previous.activeTabId), tabOf(activeTabId)];
  if (!opener || !opened) return;
  if (!isOnRightSurface(opener)) takePlace(store, opener, opened);
  // Whoever has clicked in the former page goes on typing in the new one.
  else if (store.get(foregroundTabIdAtom) === opener.id) showPage(store, opened.id);
  else showOnRightSurface(store, opened.id);
}

/** On the main surface, in its pair if it has one. */
function takePlace(store: Store, previous: TabRecord, next: TabRecord): void {
  moveTabToWorkSurface(store, next.id, "main");
  const replaced = replaceTabInSplitGroup({
    groups: store.get(splitGroupsAtom),
    previousTabId: previous.id,
    nextTabId: next.id,
    activeTabId: store.get(activeTabIdAtom),
  });
  if (!replaced) return;
  store.set(splitGroupsAtom, replaced.groups);
  const active = store.get(tabsAtom).find(({ id }) => id === replaced.activeTabId);
  if (active) markActiveTab(store, active);
}
