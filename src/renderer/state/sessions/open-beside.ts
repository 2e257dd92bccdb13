import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { findSplitGroup } from "../tabs/split-groups";
import { tabsAtom } from "../tabs/tab-atoms";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { activateTab } from "./activate-tab";
import { routeToSessionWindow, type SessionRoute } from "./route-session";

/** Opens an agent's session to the right of the one that it belongs to, where both tabs are free for that. */
export function openBeside(
  store: Store,
  besideSessionId: string,
  { sessionId, title }: { sessionId: string; title: string },
): Promise<SessionRoute> {
  return routeToSessionWindow(store, { type: "agent", sessionId }, () => {
    const { tabs, activeTabId } = openTab(store.get(tabsAtom), { type: "agent", sessionId, title });
    store.set(tabsAtom, tabs);
    const pair = [besideSessionId, activeTabId].map((id) => tabs.find((tab) => tab.id === id));
    const groups = store.get(splitGroupsAtom);
    const [left, right] = pair;
    if (left && right && left !== right && pair.every((tab) => !findSplitGroup(groups, tab!.id))) {
      store.set(splitGroupsAtom, [...groups, { leftTabId: left.id, rightTabId: right.id, focusedTabId: right.id }]);
    }
    activateTab(store, right ?? null);
  });
}
