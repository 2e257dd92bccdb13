import type { Store } from "../core-target/core-target-atoms";
import { filePreviewStatesAtom } from "../previews/preview-state";
import { activateTab, markActiveTab } from "../sessions/activate-tab";
import { moveTab } from "./move-tab";
import { findSplitGroup } from "./split-groups";
import { activeTabIdAtom, tabsAtom } from "./tab-atoms";
import { isOnRightSurface, isWorkTab, ownerOf, type TabRecord, type WorkSurface } from "./tab-record";
import { hasRightSurfaceAtom, isBeingEdited, rightSurfaceTabsAtom, splitGroupsAtom } from "./work-surfaces";

/** Answers whether the tab stands on that surface now. What is being written stays where it is. */
export function moveTabToWorkSurface(store: Store, tabId: string, surface: WorkSurface): boolean {
  const tabs = store.get(tabsAtom);
  const tab = tabs.find(({ id }) => id === tabId);
  if (!tab || !isWorkTab(tab)) return false;
  if (isOnRightSurface(tab) === (surface === "right")) return true;
  // The agent looks at what it has asked to be shown, and expects it in front.
  const isAwaited = store.get(filePreviewStatesAtom).get(tabId)?.previewRequestId !== undefined;
  if (isBeingEdited(tabId) || (surface === "right" && isAwaited)) return false;

  const moved: TabRecord = { ...tab, workSurface: surface };
  store.set(tabsAtom, (all) => all.map((other) => (other === tab ? moved : other)));
  if (surface === "right") {
    store.set(splitGroupsAtom, (groups) => groups.filter((group) => group !== findSplitGroup(groups, tabId)));
    if (store.get(activeTabIdAtom) === tabId) markActiveTab(store, ownerOf(tabs, tab) ?? null);
  }
  return true;
}

/** Shows work beside its session; false when the window is too narrow for that, or the tab cannot move now. */
export function showOnRightSurface(store: Store, tabId: string): boolean {
  if (!store.get(hasRightSurfaceAtom) || !moveTabToWorkSurface(store, tabId, "right")) return false;
  activateTab(
    store,
    store.get(tabsAtom).find(({ id }) => id === tabId)!,
  );
  return true;
}

/** Gives work the main surface. */
export function showOnMainSurface(store: Store, tabId: string): boolean {
  if (!moveTabToWorkSurface(store, tabId, "main")) return false;
  activateTab(
    store,
    store.get(tabsAtom).find(({ id }) => id === tabId)!,
  );
  return true;
}

/** To another place of its strip; answers whether that has changed the order. */
export function moveRightSurfaceTab(store: Store, tabId: string, place: number): boolean {
  const before = store.get(tabsAtom);
  const after = moveTab(before, tabId, place, store.get(rightSurfaceTabsAtom));
  store.set(tabsAtom, after);
  return after !== before;
}
