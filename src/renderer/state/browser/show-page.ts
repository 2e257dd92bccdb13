import { flushSync } from "react-dom";
import type { Store } from "../core-target/core-target-atoms";
import { focusTabView } from "../keys";
import { activateTab } from "../sessions/activate-tab";
import { tabsAtom } from "../tabs/tab-atoms";

/** Brings the tab of a page into view, with the keyboard in it unless that is wanted elsewhere. */
export function showPage(store: Store, id: string, { takesKeys = true } = {}): void {
  const tab = store.get(tabsAtom).find((each) => each.id === id);
  if (!tab) return;
  flushSync(() => activateTab(store, tab));
  if (takesKeys) focusTabView(id);
}
