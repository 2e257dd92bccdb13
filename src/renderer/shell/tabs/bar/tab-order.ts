import { moveTab, scratchTabId, type TabRecord } from "../../../state";
import type { TabBarItem } from "./tab-bar-items";

/** Moves what stands in the tab bar: of a pair both tabs. */
export function moveItem(
  tabs: readonly TabRecord[],
  itemId: string,
  place: number,
  items: readonly TabBarItem[],
): readonly TabRecord[] {
  const heads = items.map(({ id }) => tabs.find((tab) => tab.id === id)!);
  const moved = moveTab(tabs, itemId, place, heads);
  const partner = tabs.find(({ id }) => id === items.find((item) => item.id === itemId)?.tabIds[1]);
  if (moved === tabs || !partner) return moved;
  const others = moved.filter((tab) => tab !== partner);
  return others.toSpliced(others.findIndex(({ id }) => id === itemId) + 1, 0, partner);
}

/** The tabs that "close others" and "close to the right" would close. */
export function closeCandidates(items: readonly TabBarItem[], itemId: string): { others: string[]; right: string[] } {
  const place = items.findIndex(({ id }) => id === itemId);
  const closable = (list: readonly TabBarItem[]) =>
    list.flatMap(({ id, tabIds }) => (id === itemId || id === scratchTabId ? [] : tabIds));
  return { others: closable(items), right: closable(items.slice(place + 1)) };
}
