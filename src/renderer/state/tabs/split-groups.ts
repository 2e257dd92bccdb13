import type { TabRecord } from "./tab-record";

/** Two tabs side by side on the main surface, which stand in the tab bar as one. An empty side waits for its tab. */
export interface SplitGroup {
  readonly leftTabId: string;
  readonly rightTabId: string;
  readonly focusedTabId: string;
}

export type SplitSide = "left" | "right";
type Groups = readonly SplitGroup[];

export const sidesOf = ({ leftTabId, rightTabId }: SplitGroup) => [leftTabId, rightTabId].filter(Boolean);
export const findSplitGroup = (groups: Groups, tabId: string | null | undefined) =>
  tabId ? groups.find((group) => sidesOf(group).includes(tabId)) : undefined;

/** The tab beside another one. */
export const partnerOf = (groups: Groups, tabId: string | null) => {
  const group = findSplitGroup(groups, tabId);
  return group && sidesOf(group).find((id) => id !== tabId);
};

/** Null when these are no pair. */
export function makeSplitGroup(leftTabId: string, rightTabId: string, focusedTabId: string): SplitGroup | null {
  const group = { leftTabId, rightTabId, focusedTabId };
  return leftTabId !== rightTabId && sidesOf(group).includes(focusedTabId) ? group : null;
}

export const replaceSplitGroup = (groups: Groups, old: SplitGroup | undefined, next: SplitGroup): Groups =>
  old && groups.includes(old) ? groups.map((group) => (group === old ? next : group)) : [...groups, next];

/** An agent's conversation on the left and a file or terminal of it on the right; another file there gives way. */
export function pairAgentWithWorkTab(
  groups: Groups,
  tabs: readonly TabRecord[],
  agentTabId: string,
  workTabId: string,
): Groups | null {
  const group = findSplitGroup(groups, agentTabId);
  if (group && sidesOf(group).includes(workTabId)) return groups;
  if (findSplitGroup(groups, workTabId)) return null;
  if (!group) return [...groups, { leftTabId: agentTabId, rightTabId: workTabId, focusedTabId: workTabId }];
  const other = tabs.find(({ id }) => id === partnerOf(groups, agentTabId));
  if (other && !(other.type === "preview" && other.sessionId === agentTabId)) return null;
  const side = group.leftTabId === agentTabId ? "rightTabId" : "leftTabId";
  return replaceSplitGroup(groups, group, { ...group, [side]: workTabId, focusedTabId: workTabId });
}

interface Replacement {
  groups: Groups;
  previousTabId: string;
  nextTabId: string;
  activeTabId: string | null;
}

/** A tab comes in the place of another one. Null when that was neither in front nor in a pair. */
export function replaceTabInSplitGroup(change: Replacement): Pick<Replacement, "groups" | "activeTabId"> | null {
  const { groups, previousTabId, nextTabId, activeTabId } = change;
  if (findSplitGroup(groups, nextTabId)) return null;
  const group = findSplitGroup(groups, previousTabId);
  const isActive = previousTabId === activeTabId;
  if (!group) return isActive ? { groups, activeTabId: nextTabId } : null;
  const successor = (id: string) => (id === previousTabId ? nextTabId : id);
  const next = makeSplitGroup(successor(group.leftTabId), successor(group.rightTabId), successor(group.focusedTabId));
  return next && { groups: replaceSplitGroup(groups, group, next), activeTabId: isActive ? nextTabId : activeTabId };
}

/** A tab was dropped on one half of the main surface. Null when nothing changes. */
export function dropTabIntoSplitGroup(
  group: SplitGroup | undefined,
  activeTabId: string,
  draggedTabId: string,
  position: SplitSide,
): SplitGroup | null {
  const place = (other: string) =>
    position === "left"
      ? makeSplitGroup(draggedTabId, other, draggedTabId)
      : makeSplitGroup(other, draggedTabId, draggedTabId);
  if (!group) return place(activeTabId);
  if (sidesOf(group).includes(draggedTabId)) {
    const isThere = (position === "left" ? group.leftTabId : group.rightTabId) === draggedTabId;
    return isThere ? null : place(position === "left" ? group.leftTabId : group.rightTabId);
  }
  if (!sidesOf(group).includes(activeTabId)) return null;
  return place(position === "left" ? group.rightTabId : group.leftTabId);
}

/**
 * The pairs after tabs have left. A side whose tab is gone stays open while the session has another tab for it; else
 * the one that is left gets all the room.
 */
export function withoutLostTabs(groups: Groups, tabs: readonly TabRecord[]): Groups {
  const kept = groups.flatMap((group) => {
    const here = sidesOf(group).filter((id) => tabs.some((tab) => tab.id === id));
    if (here.length === sidesOf(group).length) return [group];
    if (here.length === 0 || tabsForEmptySide(groups, tabs, here[0]!).length === 0) return [];
    const [left, right] = [group.leftTabId, group.rightTabId].map((id) => (here.includes(id) ? id : ""));
    return [{ leftTabId: left!, rightTabId: right!, focusedTabId: here[0]! }];
  });
  return kept.length === groups.length && kept.every((group, index) => group === groups[index]) ? groups : kept;
}

/** The tabs that may stand beside this one: those of its session that are in no pair. */
export function tabsForEmptySide(groups: Groups, tabs: readonly TabRecord[], besideTabId: string): TabRecord[] {
  const sessionId = tabs.find(({ id }) => id === besideTabId)?.sessionId;
  return tabs.filter(
    (tab) =>
      tab.id !== besideTabId &&
      tab.sessionId === sessionId &&
      tab.workSurface !== "right" &&
      !findSplitGroup(groups, tab.id),
  );
}
