import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { isMainWindowAtom, windowBootstrapAtom } from "./window-atoms";

const ownTitleAtom = atom((get) => {
  if (!get(windowBootstrapAtom) || get(isMainWindowAtom)) return undefined;
  return get(tabsAtom).find(({ id }) => id === get(activeTabIdAtom))?.title;
});

/** A window beside the main one is named after what it shows, so that it can be told apart in the taskbar. */
export function nameWindow(store: Store): () => void {
  const usualTitle = document.title;
  const follow = () => void (document.title = store.get(ownTitleAtom) ?? usualTitle);
  follow();
  return store.sub(ownTitleAtom, follow);
}
