import { atom } from "jotai";
import { filePanelOpenAtom, filePanelPlaceAtom } from "../../../conversation/agent";
import { mruKeyOf, selectedRightTabAtom, tabMruAtom, tabsAtom, touchMru, type Store } from "../../../state";

/** Under which the file panel stands in the list of tabs used last. */
export const filePanelKey = "__files__";

export const isFilePanelAmongTabsAtom = atom((get) => {
  const isAgent = get(tabsAtom).some(({ id, type }) => type === "agent" && id === get(selectedRightTabAtom)?.sessionId);
  return isAgent && get(filePanelPlaceAtom) === "among-tabs" && get(filePanelOpenAtom);
});

export const isFilePanelInFrontAtom = atom((get) => {
  const selected = get(selectedRightTabAtom);
  if (!selected || !get(isFilePanelAmongTabsAtom)) return false;
  return get(tabMruAtom).find((key) => key === filePanelKey || key === mruKeyOf(selected)) === filePanelKey;
});

export const isFilePanelSeenAtom = atom((get) =>
  get(isFilePanelAmongTabsAtom) ? get(isFilePanelInFrontAtom) : get(filePanelOpenAtom),
);

export function showFilePanel(store: Store): void {
  store.set(filePanelOpenAtom, true);
  touchMru(store, filePanelKey);
}

export const closeFilePanel = (store: Store) => store.set(filePanelOpenAtom, false);

export function toggleFilePanel(store: Store): void {
  if (store.get(isFilePanelSeenAtom)) closeFilePanel(store);
  else showFilePanel(store);
}
