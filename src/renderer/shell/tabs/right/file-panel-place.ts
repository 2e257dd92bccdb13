/*
 * Works out whether the file panel stands among the tabs of the right surface, whether it is in
 * front there, and whether it is seen at all. In the list of tabs used last the panel has a key of
 * its own for each session, and showing it touches that key. Of this key and the selected tab's,
 * the one that comes first in the list is in front.
 */
import { atom } from "jotai";
import { filePanelOpenAtom, filePanelPlaceAtom } from "../../../conversation/agent";
import { mruKeyOf, selectedRightTabAtom, tabMruAtom, tabsAtom, touchMru, type Store } from "../../../state";

export const filePanelKey = "__files__";

/** Under which the panel stands in the list of tabs used last. What one session has in front covers no other's work. */
const mruKeyIn = (sessionId: string) => `${filePanelKey}:${sessionId}`;

export const isFilePanelAmongTabsAtom = atom((get) => {
  const isAgent = get(tabsAtom).some(({ id, type }) => type === "agent" && id === get(selectedRightTabAtom)?.sessionId);
  return isAgent && get(filePanelPlaceAtom) === "among-tabs" && get(filePanelOpenAtom);
});

export const isFilePanelInFrontAtom = atom((get) => {
  const selected = get(selectedRightTabAtom);
  if (!selected || !get(isFilePanelAmongTabsAtom)) return false;
  const panel = mruKeyIn(selected.sessionId);
  // With the panel's key before the selected tab's the panel wins; with neither in the list
  // nothing is found, and the tab stays in front.
  return get(tabMruAtom).find((key) => key === panel || key === mruKeyOf(selected)) === panel;
});

export const isFilePanelSeenAtom = atom((get) =>
  get(isFilePanelAmongTabsAtom) ? get(isFilePanelInFrontAtom) : get(filePanelOpenAtom),
);

export function showFilePanel(store: Store): void {
  store.set(filePanelOpenAtom, true);
  const selected = store.get(selectedRightTabAtom);
  if (selected) touchMru(store, mruKeyIn(selected.sessionId));
}

export const closeFilePanel = (store: Store) => store.set(filePanelOpenAtom, false);

export function toggleFilePanel(store: Store): void {
  if (store.get(isFilePanelSeenAtom)) closeFilePanel(store);
  else showFilePanel(store);
}
