import { flushSync } from "react-dom";
import {
  activateTab,
  closeTabsOf,
  closeWhenAgreed,
  foregroundTabIdAtom,
  showOnMainSurface,
  tabsAtom,
  type Store,
  type TabRecord,
} from "../../state";
import { toast } from "../../lib/toast";
import { focusHome, focusTabView } from "../../state/keys";
import { closeFilePanel } from "./right/file-panel-place";

const selectedTab = "[aria-pressed=true], [aria-selected=true]";

/** Changes what is seen. A focus that would go with it comes to the tab that is there now, or to where people write. */
export function keepFocus(change: () => void): void {
  const focused = document.activeElement;
  const surface = focused?.closest("[data-work-surface], [role=tablist]");
  flushSync(change);
  if (focused?.isConnected && focused.checkVisibility()) return;
  const next = surface?.isConnected && surface.querySelector<HTMLElement>(selectedTab);
  if (next) next.focus();
  else focusHome();
}

/** Closes tabs for the person, who is asked first where that would break something off. */
export const closeTabsHere = (store: Store, tabIds: readonly string[], then = () => {}) =>
  closeWhenAgreed(store, tabIds, (agreed) => {
    keepFocus(() => closeTabsOf(store, agreed));
    then();
  });

/** What the key closes: the work that has the focus, else the tab in front. */
export function closeTabInFocus(store: Store): void {
  if (document.activeElement?.closest("[data-work-surface=right] aside")) return keepFocus(() => closeFilePanel(store));
  const tabId = store.get(foregroundTabIdAtom);
  if (!tabId) return;
  const wasInView = document.activeElement?.closest("[data-tab-view]") != null;
  closeTabsHere(store, [tabId], () => {
    const next = store.get(tabsAtom).find(({ id }) => id === store.get(foregroundTabIdAtom));
    // A terminal would keep the key, and nothing more could be closed with it.
    if (wasInView && next?.type === "browser") focusTabView(next.id);
  });
}

/** Shows a tab that somebody has chosen: a terminal to type in it, and a page of the web to scroll and to write. */
export function chooseTab(store: Store, tab: TabRecord): void {
  flushSync(() => activateTab(store, tab));
  if (tab.type === "terminal" || tab.type === "browser") focusTabView(tab.id);
}

/** Gives work the main surface, and the focus that it had. */
export function moveToMain(store: Store, tabId: string): void {
  const hadFocus = document.activeElement?.closest("[data-work-surface=right]") != null;
  if (!flushSync(() => showOnMainSurface(store, tabId))) {
    toast.info("当前无法移到主区，请先保存或放弃没保存的修改");
  } else if (hadFocus) focusTabView(tabId);
}
