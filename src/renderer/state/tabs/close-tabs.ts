import { isSessionTab, scratchTabId, type TabRecord, type TabState } from "./tab-record";

/** Closes tabs. Ids without a tab, and that of the scratch tab, change nothing. */
export function closeTabs(
  tabs: readonly TabRecord[],
  activeTabId: string | null,
  tabIds: readonly string[],
  mru: readonly string[],
): TabState & { closedTabs: readonly TabRecord[] } {
  const closedTabs = tabs.filter(({ id }) => id !== scratchTabId && tabIds.includes(id));
  if (closedTabs.length === 0) return { tabs, activeTabId, mru, closedTabs };

  const remaining = tabs.filter((tab) => !closedTabs.includes(tab));
  const active = closedTabs.find(({ id }) => id === activeTabId);
  return {
    tabs: remaining,
    activeTabId: active ? successorOf(active, tabs, remaining, mru) : activeTabId,
    mru: mru.filter((key) => !closedTabs.some(({ sessionId }) => sessionId === key)),
    closedTabs,
  };
}

/**
 * Whoever closes a session goes on with another one of its kind, and with the scratch tab when there is none: first the
 * one used last, then the one that takes the closed one's place.
 */
function successorOf(
  closed: TabRecord,
  tabs: readonly TabRecord[],
  remaining: readonly TabRecord[],
  mru: readonly string[],
): string | null {
  const sameType = remaining.filter(({ type }) => type === closed.type);
  const candidates =
    sameType.length > 0 ? sameType : isSessionTab(closed) ? remaining.filter((tab) => !isSessionTab(tab)) : remaining;
  const recent = mru.flatMap((key) => candidates.filter(({ sessionId }) => sessionId === key));
  const following = candidates.find((tab) => tabs.indexOf(tab) > tabs.indexOf(closed));
  return (recent[0] ?? following ?? candidates.at(-1))?.id ?? null;
}
