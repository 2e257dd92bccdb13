/*
 * Finds browser tabs whose pages make sound while their tabs are in no visible strip. The atom
 * counts the right surface's tabs as visible only while that surface is shown, and the plain
 * function below does the matching from the lists it is given.
 */
import { atom } from "jotai";
import { tabsAtom } from "../tabs/tab-atoms";
import { isSessionTab, type TabRecord } from "../tabs/tab-record";
import { mainSurfaceTabsAtom, rightSurfaceShownAtom, rightSurfaceTabsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom, type BrowserSessionState } from "./browser-states";

/** Pages that can be heard, and whose tabs are in no strip that the person sees. */
export const audiblePagesAtom = atom((get) => {
  const besides = get(rightSurfaceShownAtom) ? get(rightSurfaceTabsAtom) : [];
  return listAudiblePages(get(tabsAtom), [...get(mainSurfaceTabsAtom), ...besides], get(browserSessionStatesAtom));
});

export function listAudiblePages(
  tabs: readonly TabRecord[],
  others: readonly TabRecord[],
  states: ReadonlyMap<string, Pick<BrowserSessionState, "tabs">>,
): { tab: TabRecord; label: string }[] {
  return tabs.flatMap((tab) => {
    const page = states.get(tab.sessionId)?.tabs.find(({ tabId }) => tabId === tab.browserTabId);
    // `includes` compares by identity, so `others` must hold the same objects as `tabs`, not
    // copies.
    if (tab.type !== "browser" || !page?.audible || others.includes(tab)) return [];
    const session = tabs.find((each) => isSessionTab(each) && each.sessionId === tab.sessionId);
    return [{ tab, label: `${tab.title}（${session?.title || tab.sessionId}）` }];
  });
}
