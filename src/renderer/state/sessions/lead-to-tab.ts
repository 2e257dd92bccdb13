import { flushSync } from "react-dom";
import { isStillAt, notePlace, type NotedPlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { activeTabAtom, tabsAtom } from "../tabs/tab-atoms";
import { shownTabIdsAtom } from "../tabs/work-surfaces";
import { activateTab } from "./activate-tab";

const TOLD_MS = 10_000;

/**
 * Brings into view what somebody has asked for at `place`. When they have gone on to something else it waits in its tab,
 * and a notice leads there. Answers whether it has led them.
 */
export function leadToTab(
  store: Store,
  tabId: string,
  place: NotedPlace,
  show = (id: string) =>
    activateTab(
      store,
      store.get(tabsAtom).find((tab) => tab.id === id)!,
    ),
): boolean {
  const isNothingOpen = !store.get(activeTabAtom) && store.get(activeMainViewAtom) === "conversations";
  if (isStillAt(place) || isNothingOpen) {
    show(tabId);
    return true;
  }
  const find = () => store.get(tabsAtom).find(({ id }) => id === tabId);
  if (store.get(shownTabIdsAtom).includes(tabId)) return false;
  const { title, sessionId } = find()!;
  toast.info(`「${title}」已准备好`, {
    // An agent shows one version of a file after the other.
    id: `ready:${sessionId}:${title}`,
    description: "它在后面的标签页里，你可以先做完手上的事。",
    duration: TOLD_MS,
    action: {
      label: "前往",
      onClick: () => find() && flushSync(() => void leadToTab(store, tabId, notePlace(), show)),
    },
  });
  return false;
}
