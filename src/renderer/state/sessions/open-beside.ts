/*
 * Opens an agent session in a tab and pairs it with the tab of another session. The routing
 * decides first whether this window shows it. showBeside is handed to leadToTab, so the pair is
 * made only when the tab comes into view, at once or through the notice.
 */
import type { NotedPlace } from "../../lib/hands";
import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { findSplitGroup } from "../tabs/split-groups";
import { tabsAtom } from "../tabs/tab-atoms";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { activateTab } from "./activate-tab";
import { leadToTab } from "./lead-to-tab";
import { routeToSessionWindow, type SessionRoute } from "./route-session";

/** Opens an agent's session to the right of the one that it belongs to, where both tabs are free for that. */
export function openBeside(
  store: Store,
  besideSessionId: string,
  { sessionId, title }: { sessionId: string; title: string },
  place: NotedPlace,
): Promise<SessionRoute> {
  return routeToSessionWindow(store, { type: "agent", sessionId }, place, () => {
    const { tabs, activeTabId } = openTab(store.get(tabsAtom), { type: "agent", sessionId, title });
    store.set(tabsAtom, tabs);
    return leadToTab(store, activeTabId, place, (id) => showBeside(store, besideSessionId, id));
  });
}

function showBeside(store: Store, besideTabId: string, tabId: string): void {
  const tabs = store.get(tabsAtom);
  const pair = [besideTabId, tabId].map((id) => tabs.find((tab) => tab.id === id));
  const groups = store.get(splitGroupsAtom);
  const [left, right] = pair;
  // A tab is in one pair at most: if either is missing, already paired, or both are the same, the
  // groups stay as they are and the tab is just activated.
  if (left && right && left !== right && pair.every((tab) => !findSplitGroup(groups, tab!.id))) {
    store.set(splitGroupsAtom, [...groups, { leftTabId: left.id, rightTabId: right.id, focusedTabId: right.id }]);
  }
  activateTab(store, right ?? null);
}
