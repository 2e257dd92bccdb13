import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { activateTab } from "../sessions/activate-tab";
import {
  dropTabIntoSplitGroup,
  findSplitGroup,
  replaceSplitGroup,
  sidesOf,
  type SplitGroup,
  type SplitSide,
} from "./split-groups";
import { activeTabIdAtom, tabsAtom } from "./tab-atoms";
import { splitGroupsAtom } from "./work-surfaces";

/** Puts a tab beside the active one, or changes sides with it. */
export function dropIntoSplit(store: Store, tabId: string, side: SplitSide): void {
  const groups = store.get(splitGroupsAtom);
  const activeTabId = store.get(activeTabIdAtom);
  const group = findSplitGroup(groups, activeTabId);
  const next = activeTabId && dropTabIntoSplitGroup(group, activeTabId, tabId, side);
  if (!next) return;
  const members = store.get(tabsAtom).filter(({ id }) => sidesOf(next).includes(id));
  if (new Set(members.map(({ sessionId }) => sessionId)).size > 1) {
    toast.info("组合只允许同一会话的标签并排");
    return;
  }
  // The tab leaves the pair in which it stood until now.
  const others = groups.filter((other) => other === group || !sidesOf(other).includes(tabId));
  store.set(splitGroupsAtom, replaceSplitGroup(others, group, next));
  activateTab(
    store,
    members.find(({ id }) => id === tabId)!,
  );
}

/** Both tabs stay, each for itself. */
export function dissolveSplitGroup(store: Store, group: SplitGroup): void {
  store.set(splitGroupsAtom, (groups) => groups.filter((other) => !isSamePair(other, group)));
}

/** The tab of that side stands for itself again, and the other one gets all the room. */
export function closeSplitSide(store: Store, group: SplitGroup, side: SplitSide): void {
  dissolveSplitGroup(store, group);
  const staying = side === "left" ? group.rightTabId : group.leftTabId;
  const tab = store.get(tabsAtom).find(({ id }) => id === (staying || group.focusedTabId));
  if (tab) activateTab(store, tab);
}

const isSamePair = (one: SplitGroup, other: SplitGroup) =>
  one.leftTabId === other.leftTabId && one.rightTabId === other.rightTabId;
