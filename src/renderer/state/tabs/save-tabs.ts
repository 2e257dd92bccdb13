import type { AppSettings, SavedTabState } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import { createLatestValueQueue } from "../../lib/latest-value-queue";
import { chosenWorkspaceIdAtom } from "../agents/workspaces";
import type { Store } from "../core-target/core-target-atoms";
import { isMainWindowAtom } from "../window/window-atoms";
import { activeTabIdAtom, tabsAtom } from "./tab-atoms";
import { splitGroupsAtom } from "./work-surfaces";

/** The first change is saved at once, so that a power cut hardly takes it; those that follow this closely are one save. */
const gatheringMs = 200;

/** How the window stands with the Core that it works with. */
export const captureTabs = (store: Store): SavedTabState => ({
  tabs: store.get(tabsAtom),
  activeTabId: store.get(activeTabIdAtom),
  workspaceId: store.get(chosenWorkspaceIdAtom),
  groups: store.get(splitGroupsAtom),
});

/**
 * Saves the tabs of the main window beside those that it has with other Cores, whenever they change. The returned
 * function ends that; what waits is still saved.
 */
export function saveTabs(store: Store, core: string, stored: AppSettings["coreTabStates"] = {}): () => void {
  let states = stored;
  let timer: number | undefined;
  let savedAt = -Infinity;

  const withTabs = (tabs: SavedTabState) => ({ coreTabStates: { ...states, [core]: tabs } });
  const queue = createLatestValueQueue(async (tabs: SavedTabState) => {
    // Another window may have been the main one until now.
    states = (await desktopAPI.getSettings()).coreTabStates ?? {};
    await desktopAPI.updateSettings(withTabs(tabs));
  });
  const currentTabs = () => captureTabs(store);

  function save(): void {
    clearTimeout(timer);
    timer = undefined;
    savedAt = performance.now();
    // What could not be saved is saved with the next change, or when the window closes.
    queue.flush().catch((error: unknown) => console.error("[Core 会话恢复] 保存标签失败:", error));
  }
  function changed(): void {
    if (!store.get(isMainWindowAtom)) return;
    queue.replace(currentTabs());
    timer ??= window.setTimeout(save, savedAt + gatheringMs - performance.now());
  }
  function closing(): void {
    if (queue.hasPending() && !desktopAPI.updateSettingsSync(withTabs(currentTabs()))) {
      console.error("[Core 会话恢复] 关闭前保存失败");
    }
  }

  const releases = [
    store.sub(tabsAtom, changed),
    store.sub(activeTabIdAtom, changed),
    store.sub(splitGroupsAtom, changed),
    store.sub(chosenWorkspaceIdAtom, changed),
  ];
  window.addEventListener("riziro:closing", closing);
  return () => {
    releases.forEach((release) => release());
    window.removeEventListener("riziro:closing", closing);
    save();
  };
}
