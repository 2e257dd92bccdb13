import { scratchTabId, type TabRecord } from "./tab-record";

/** The same tabs with one of them at another place among those that its bar shows. The scratch tab is always the first. */
export function moveTab(
  tabs: readonly TabRecord[],
  tabId: string,
  place: number,
  shown: readonly TabRecord[] = tabs,
): readonly TabRecord[] {
  const tab = shown.find(({ id }) => id === tabId);
  if (!tab || tabId === scratchTabId) return tabs;
  const others = shown.filter((other) => other !== tab);
  const first = others[0]?.id === scratchTabId ? 1 : 0;
  const target = Math.min(Math.max(place, first), others.length);
  if (shown[target] === tab) return tabs;
  const rest = tabs.filter((other) => other !== tab);
  const follower = others[target];
  return rest.toSpliced(follower ? rest.indexOf(follower) : rest.indexOf(others.at(-1)!) + 1, 0, tab);
}
