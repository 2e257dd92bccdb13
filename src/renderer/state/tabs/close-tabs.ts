import {
  isOnRightSurface,
  isSessionTab,
  isWorkTab,
  mruKeyOf,
  scratchTabId,
  type TabRecord,
  type TabState,
} from "./tab-record";

/**
 * Closes tabs; work tabs go with the tab of their session. Ids without a tab, and that of the scratch tab, change nothing.
 */
export function closeTabs(
  tabs: readonly TabRecord[],
  activeTabId: string | null,
  tabIds: readonly string[],
  mru: readonly string[],
): TabState & { closedTabs: readonly TabRecord[] } {
  const isNamed = ({ id }: TabRecord) => id !== scratchTabId && tabIds.includes(id);
  const closedOwners = new Set(tabs.flatMap((tab) => (!isWorkTab(tab) && isNamed(tab) ? [tab.sessionId] : [])));
  const closedTabs = tabs.filter((tab) => isNamed(tab) || (isWorkTab(tab) && closedOwners.has(tab.sessionId)));
  if (closedTabs.length === 0) return { tabs, activeTabId, mru, closedTabs };

  const remaining = tabs.filter((tab) => !closedTabs.includes(tab));
  const active = closedTabs.find(({ id }) => id === activeTabId);
  // When a work tab went with its session, it is the session that was closed.
  const left = active && (closedTabs.find((tab) => isSessionTab(tab) && tab.sessionId === active.sessionId) ?? active);
  return {
    tabs: remaining,
    activeTabId: left ? successorOf(left, tabs, remaining, mru) : activeTabId,
    mru: mru.filter((key) => !closedTabs.some((tab) => mruKeyOf(tab) === key)),
    closedTabs,
  };
}

/**
 * Whoever closes a session goes on with another one of its kind, and with the scratch tab when there is none; whoever
 * closes another tab, with any: first the one used last, then the one that takes the closed one's place.
 */
function successorOf(
  closed: TabRecord,
  tabs: readonly TabRecord[],
  remaining: readonly TabRecord[],
  mru: readonly string[],
): string | null {
  const shown = remaining.filter((tab) => !isOnRightSurface(tab));
  const sameType = shown.filter(({ type }) => type === closed.type);
  const others = sameType.length > 0 ? sameType : shown.filter((tab) => !isSessionTab(tab));
  const candidates = isSessionTab(closed) ? others : shown;
  const recent = mru.flatMap((key) => candidates.filter((tab) => mruKeyOf(tab) === key));
  const following = candidates.find((tab) => tabs.indexOf(tab) > tabs.indexOf(closed));
  return (recent[0] ?? following ?? candidates.at(-1))?.id ?? null;
}
