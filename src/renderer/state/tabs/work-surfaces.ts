import { atom } from "jotai";
import { remembered } from "../../lib/remembered";
import { activeTabAtom, tabMruAtom, tabsAtom } from "./tab-atoms";
import { isOnRightSurface, mruKeyOf } from "./tab-record";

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

export const selectedRightTabAtom = atom((get) => {
  const tabs = get(rightSurfaceTabsAtom);
  const used = get(tabMruAtom).find((key) => tabs.some((tab) => mruKeyOf(tab) === key));
  return tabs.find((tab) => mruKeyOf(tab) === used) ?? tabs.at(-1);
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

/** Until somebody has chosen a width, conversation and work share the room. */
export const rightSurfaceWidthAtom = atom(
  (get) => {
    const room = get(roomWidthAtom);
    const wanted = get(chosenWidthAtom) ?? Math.round(room * 0.48);
    return Math.max(narrowestWork, Math.min(wanted, room - narrowestConversation));
  },
  (_, set, width: number) => set(chosenWidthAtom, width),
);
