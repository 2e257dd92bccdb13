import { atom } from "jotai";
import { coreNameAtom, type Store } from "../core-target/core-target-atoms";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { isMainWindowAtom, windowBootstrapAtom } from "./window-atoms";

const ownTitleAtom = atom((get) => {
  if (!get(windowBootstrapAtom) || get(isMainWindowAtom)) return undefined;
  return get(tabsAtom).find(({ id }) => id === get(activeTabIdAtom))?.title;
});

/** A window is named after what it shows, beside the main one, and where that is, so that it is told apart in the taskbar. */
export function nameWindow(store: Store): () => void {
  const usualTitle = document.title;
  const titleAtom = atom((get) =>
    [get(ownTitleAtom) ?? usualTitle, get(coreNameAtom)].filter((part) => part !== undefined).join(" · "),
  );
  const follow = () => void (document.title = store.get(titleAtom));
  follow();
  return store.sub(titleAtom, follow);
}
