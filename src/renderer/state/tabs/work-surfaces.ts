import { atom, type Getter } from "jotai";
import { remembered } from "../../lib/remembered";
import { browserSessionStatesAtom } from "../browser/browser-states";
import type { Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { narrowestPane } from "./pane-widths";
import { findSplitGroup, sidesOf, type SplitGroup } from "./split-groups";
import { activeTabAtom, activeTabIdAtom, currentSessionIdAtom, tabMruAtom, tabsAtom } from "./tab-atoms";
import { isOnRightSurface, isSessionTab, mruKeyOf } from "./tab-record";

/** So narrow a conversation can still be read, and the work beside it be seen. */
export const narrowestConversation = 400;
export const narrowestWork = 320;

/** How wide the window is beside the sidebar: there conversation and work share the room. */
export const roomWidthAtom = atom(0);

/** Where there is no room for two, the tabs of the right surface stand in the tab bar with the others. */
export const hasRightSurfaceAtom = atom((get) => get(roomWidthAtom) >= narrowestConversation + narrowestWork);

export const mainSurfaceTabsAtom = atom((get) => {
  const tabs = get(tabsAtom);
  return get(hasRightSurfaceAtom) ? tabs.filter((tab) => !isOnRightSurface(tab)) : tabs;
});

/** The work beside the session in front, in the order of its own strip. Another session has other work. */
export const rightSurfaceTabsAtom = atom((get) => {
  const sessionId = get(activeTabAtom)?.sessionId;
  return get(hasRightSurfaceAtom)
    ? get(tabsAtom).filter((tab) => isOnRightSurface(tab) && tab.sessionId === sessionId)
    : [];
});

/** The one that the person has used last. Whoever has used none sees where the agent works. */
export const selectedRightTabAtom = atom((get) => {
  const tabs = get(rightSurfaceTabsAtom);
  const used = get(tabMruAtom).find((key) => tabs.some((tab) => mruKeyOf(tab) === key));
  const agentPage = get(browserSessionStatesAtom).get(tabs[0]?.sessionId ?? "")?.agentTabId;
  return (
    tabs.find((tab) => mruKeyOf(tab) === used) ??
    tabs.find((tab) => tab.type === "browser" && tab.browserTabId === agentPage) ??
    tabs.at(-1)
  );
});

/** Whoever wants to read the conversation alone puts the work aside; its tabs stay. */
export const isRightSurfaceOpenAtom = remembered("riziro-right-surface-open", true);
export const rightSurfaceShownAtom = atom(
  (get) => get(isRightSurfaceOpenAtom) && get(selectedRightTabAtom) !== undefined,
);

const chosenWidthAtom = remembered<number | null>(
  "riziro-right-surface-width",
  null,
  (width) => typeof width === "number",
);

/** The pairs of tabs, shown or not. */
export const splitGroupsAtom = atom<readonly SplitGroup[]>([]);

/** The widest that the right surface may be: what it stands beside can still be used. */
export const widestWorkAtom = atom((get) => {
  const isPairBeside = findSplitGroup(get(splitGroupsAtom), get(activeTabIdAtom)) !== undefined;
  return Math.max(narrowestWork, get(roomWidthAtom) - (isPairBeside ? 2 * narrowestPane : narrowestConversation));
});

/** How much room the files of the shown sessions take between conversation and work. */
export const filesBetweenAtom = atom(0);

/** Until somebody has chosen a width, conversation and work share the room. */
function workWidthIn(get: Getter, room: number): number {
  const wanted = get(chosenWidthAtom) ?? Math.round(room * 0.48);
  return Math.max(narrowestWork, Math.min(wanted, get(widestWorkAtom)));
}
export const rightSurfaceWidthAtom = atom(
  (get) => workWidthIn(get, get(roomWidthAtom) - get(filesBetweenAtom)),
  (_, set, width: number) => set(chosenWidthAtom, width),
);
/** Whether files may stand between must not depend on whether they do. */
export const workWidthWithoutFilesAtom = atom((get) => workWidthIn(get, get(roomWidthAtom)));

export const hasRoomForPairsAtom = atom((get) => {
  const mainWidth = get(roomWidthAtom) - (get(rightSurfaceShownAtom) ? get(rightSurfaceWidthAtom) : 0);
  return mainWidth >= 2 * narrowestPane;
});
/** Where two panes have no room, the tabs of a pair stand alone, and are a pair again in a wider window. */
export const shownSplitGroupsAtom = atom((get) => (get(hasRoomForPairsAtom) ? get(splitGroupsAtom) : none));
const none: readonly SplitGroup[] = [];

/** The pair that is in front. */
export const shownSplitAtom = atom((get) => findSplitGroup(get(shownSplitGroupsAtom), get(activeTabIdAtom)));
/** How much of the main surface the right pane of a pair gets. */
export const splitRatioAtom = remembered("riziro-split-ratio", 0.5);

/** The tabs that are seen now, on whatever surface. */
export const shownTabIdsAtom = atom((get): readonly string[] => {
  if (get(activeMainViewAtom) !== "conversations") return [];
  const split = get(shownSplitAtom);
  const main = split ? sidesOf(split) : [get(activeTabIdAtom)];
  const beside = get(rightSurfaceShownAtom) ? get(selectedRightTabAtom)?.id : undefined;
  return [...main, beside].filter((id) => id != null);
});

/** The session with which the person is busy: its conversation or its work is in front. */
export const frontSessionIdAtom = atom((get) =>
  get(activeMainViewAtom) === "conversations" ? get(currentSessionIdAtom) : null,
);

/** The session whose conversation is seen; it can stand beside the active tab. */
export const seenSessionIdAtom = atom((get) => {
  if (get(activeMainViewAtom) !== "conversations") return null;
  const active = get(activeTabAtom);
  if (!active || isSessionTab(active)) return active?.sessionId ?? null;
  const split = get(shownSplitAtom);
  const beside = split && get(tabsAtom).find((tab) => isSessionTab(tab) && sidesOf(split).includes(tab.id));
  return beside?.sessionId ?? null;
});

/** The tab of the right surface in which the keyboard works. */
const focusedRightTabIdAtom = atom<string | null>(null);
/** The tab that keys are meant for: `close-tab` and a search in a file, for example. */
export const foregroundTabIdAtom = atom((get) => {
  const focusedId = get(focusedRightTabIdAtom);
  return get(shownTabIdsAtom).includes(focusedId ?? "") ? focusedId : get(activeTabIdAtom);
});

/** Learns from the focus on which surface somebody works. Menus and dialogs lie outside, and change nothing. */
export function followFocus(store: Store): () => void {
  const end = new AbortController();
  const follow = (focused: EventTarget | null) => {
    if (!(focused instanceof Element) || !focused.closest("#root")) return;
    const isBeside = focused.closest("[data-work-surface=right]") !== null;
    store.set(focusedRightTabIdAtom, (isBeside && store.get(selectedRightTabAtom)?.id) || null);
  };
  document.addEventListener("focusin", ({ target }) => follow(target), { signal: end.signal });
  // A page in a frame keeps its events; only the window hears that it has lost the focus to it.
  window.addEventListener("blur", () => follow(document.activeElement), { signal: end.signal });
  return () => end.abort();
}

/** Whether somebody writes in this preview: its view marks that. */
export const isBeingEdited = (tabId: string) =>
  document.querySelector(`[data-preview-tab-id=${CSS.escape(tabId)}] [data-preview-editing=true]`) !== null;
