import { useStore } from "jotai";
import { useEffect, useRef, useState } from "react";
import { tabsAtom } from "../../../state";
import { useRowDrag } from "../../../ui/row-drag";
import { dropTab } from "./open-sessions";

/** Whoever only passes over a row sees no handle. */
const hoverMs = 400;

/** Puts the open conversations in another order, and their tabs with them. */
export function useRowReorder() {
  const store = useStore();
  const { targetOf, ...drag } = useRowDrag("application/x-riziro-tab", (draggedId, place) =>
    store.set(tabsAtom, (tabs) => dropTab(tabs, draggedId, place)),
  );
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  const hover = useRef<number>(undefined);
  const pointedId = useRef<string>(null);
  useEffect(() => () => clearTimeout(hover.current), []);

  return {
    ...drag,
    showsHandle: (tabId: string) => drag.draggedId !== null || hoveredId === tabId,
    rowOf: (tabId: string) => ({
      ...targetOf(tabId),
      // Not on entering: just after the start a row can be under the pointer without having been told.
      onMouseMove() {
        if (pointedId.current === tabId) return;
        pointedId.current = tabId;
        clearTimeout(hover.current);
        hover.current = window.setTimeout(() => setHoveredId(tabId), hoverMs);
      },
      onMouseLeave() {
        pointedId.current = null;
        clearTimeout(hover.current);
        setHoveredId(null);
      },
    }),
  };
}
