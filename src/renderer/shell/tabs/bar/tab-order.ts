import { scratchTabId, type TabRecord } from "../../../state";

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

/** The tabs that "close others" and "close to the right" would close. */
export function closeCandidates(tabs: readonly TabRecord[], tabId: string): { others: string[]; right: string[] } {
  const place = tabs.findIndex(({ id }) => id === tabId);
  const closable = (list: readonly TabRecord[]) =>
    list.map(({ id }) => id).filter((id) => id !== tabId && id !== scratchTabId);
  return { others: closable(tabs), right: closable(tabs.slice(place + 1)) };
}
