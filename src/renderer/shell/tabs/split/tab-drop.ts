import { atom } from "jotai";
import {
  activeTabAtom,
  dropIntoSplit,
  dropTabIntoSplitGroup,
  findSplitGroup,
  hasRoomForPairsAtom,
  isWorkTab,
  splitGroupsAtom,
  type SplitSide,
  type Store,
  type TabRecord,
} from "../../../state";
import type { DropPlace } from "../bar/tab-drag";
import { moveToRight } from "../right/move-to-right";

/** What a tab that is held over the surfaces would do there. */
export type TabDrop = SplitSide | "right-surface";
export const tabDropAtom = atom<TabDrop | null>(null);

/** So far below the bar a drop is meant: who only puts tabs in order is never quite exact. */
const armingDistance = 24;

/** Below its bar a tab can go to one side of the main surface, or to the right surface. */
export function dropPlaceOf(store: Store, tab: TabRecord): DropPlace {
  let place: TabDrop | null = null;
  return {
    show(x, y) {
      place = placeAt(x, y);
      const isPossible = place === "right-surface" ? isWorkTab(tab) : place !== null && canPair(store, tab, place);
      store.set(tabDropAtom, isPossible ? place : null);
      // Whoever lets go of another session's tab there is told why nothing happens.
      const isForeign = place !== null && store.get(activeTabAtom)?.sessionId !== tab.sessionId;
      return isPossible || isForeign;
    },
    hide: () => store.set(tabDropAtom, null),
    drop() {
      if (place === "right-surface") moveToRight(store, tab);
      else if (place) dropIntoSplit(store, tab.id, place);
    },
  };
}

/** Whether the tab can stand on that side of the one in front: tabs of one session do, where both have room. */
export function canPair(store: Store, tab: TabRecord, side: SplitSide): boolean {
  const active = store.get(activeTabAtom);
  if (active?.sessionId !== tab.sessionId || !store.get(hasRoomForPairsAtom)) return false;
  const group = findSplitGroup(store.get(splitGroupsAtom), active?.id);
  return dropTabIntoSplitGroup(group, active.id, tab.id, side) !== null;
}

function placeAt(x: number, y: number): TabDrop | null {
  const right = boxOf("[data-work-surface=right]");
  if (right && isIn(right, x, y)) return "right-surface";
  const region = boxOf("[data-group-drop-region]");
  if (!region || !isIn(region, x, y) || y < region.top + armingDistance) return null;
  const rightPane = boxOf("[data-group-drop-right-pane]");
  return x < (rightPane?.left ?? region.left + region.width / 2) ? "left" : "right";
}

const boxOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect();
const isIn = ({ left, top, right, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x < right && y >= top && y < bottom;
