import { readInPassing } from "../agents/unread";
import { closeBrowserPage, isNeededByAgent } from "../browser/close-browser-page";
import type { Store } from "../core-target/core-target-atoms";
import { filePreviewStatesAtom } from "../previews/preview-state";
import { tellOfDrafts } from "../previews/text-drafts";
import { closeTabs } from "../tabs/close-tabs";
import { activeTabIdAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { withCurrentTitles } from "../tabs/restore-tabs";
import { partnerOf, withoutLostTabs } from "../tabs/split-groups";
import type { SessionType } from "../tabs/tab-record";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { endTerminal } from "../terminals/end-terminal";
import { markActiveTab } from "./activate-tab";
import { isWrittenHere, rescueDraft } from "./rescue-drafts";

/**
 * The one way in which tabs leave the window. A session's tab has the session's id. The shells of its terminals end,
 * unless another window shows the session from now on.
 */
export function closeTabsOf(store: Store, tabIds: readonly string[], { isHandedOver = false } = {}): void {
  const tabs = store.get(tabsAtom);
  const activeTabId = store.get(activeTabIdAtom);
  const next = closeTabs(tabs, activeTabId, tabIds, store.get(tabMruAtom));
  if (next.tabs === tabs) return;
  // As long as the session is this window's, so are they.
  for (const tab of isHandedOver ? [] : next.closedTabs) {
    if (tab.terminalId) endTerminal(tab.terminalId);
    const staysOpen = !tabIds.includes(tab.id) && isNeededByAgent(store, tab);
    if (tab.browserTabId && !staysOpen) void closeBrowserPage(store, tab, tab.browserTabId);
  }
  const partnerId = partnerOf(store.get(splitGroupsAtom), activeTabId);
  store.set(tabsAtom, next.tabs);
  store.set(tabMruAtom, next.mru);
  store.set(splitGroupsAtom, (groups) => withoutLostTabs(groups, next.tabs));
  const closed = new Set(next.closedTabs.map(({ id }) => id));
  store.set(filePreviewStatesAtom, (states) => new Map([...states].filter(([tabId]) => !closed.has(tabId))));
  tellOfDrafts(next.closedTabs.flatMap(({ filePath, sessionId }) => (filePath ? [{ filePath, sessionId }] : [])));
  for (const { type, sessionId } of next.closedTabs) if (type === "agent") readInPassing(store, sessionId);
  if (next.activeTabId === activeTabId) return;
  // Whoever closes one of two tabs side by side goes on with the other.
  const successor = next.tabs.find(({ id }) => id === partnerId) ?? next.tabs.find(({ id }) => id === next.activeTabId);
  markActiveTab(store, successor ?? null);
}

/** Other windows rename and delete sessions too. `sessions` are all of their kind. */
export function followListInTabs(
  store: Store,
  kind: SessionType,
  sessions: readonly { id: string; title: string }[],
): void {
  const ids = new Set(sessions.map(({ id }) => id));
  const tabs = withCurrentTitles(store.get(tabsAtom), sessions);
  store.set(tabsAtom, tabs);
  const lost = tabs.filter(({ id, type }) => type === kind && !ids.has(id));
  const { written = [], rest = [] } = Object.groupBy(lost, ({ id }) =>
    isWrittenHere(store, kind, id) ? "written" : "rest",
  );
  for (const tab of written) void rescueDraft(store, kind, tab, () => closeTabsOf(store, [tab.id]));
  closeTabsOf(
    store,
    rest.map(({ id }) => id),
  );
}
