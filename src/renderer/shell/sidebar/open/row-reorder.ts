import { useStore } from "jotai";
import { useEffect, useRef, useState, type DragEvent } from "react";
import { tabsAtom } from "../../../state";
import { dropTab, type DropPlace } from "./open-sessions";

/** Drags of other things, a file for example, are none of the list's business. */
const dragType = "application/x-riziro-tab";
/** Whoever only passes over a row sees no handle. */
const hoverMs = 400;

/** Puts the open conversations in another order, and their tabs with them. */
export function useRowReorder() {
  const store = useStore();
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  const [place, setPlace] = useState<DropPlace | null>(null);
  const hover = useRef<number>(undefined);
  const pointedId = useRef<string>(null);
  useEffect(() => () => clearTimeout(hover.current), []);

  function end() {
    setDraggedId(null);
    setPlace(null);
  }
  function placeOf(event: DragEvent, tabId: string): DropPlace | null {
    if (!draggedId || draggedId === tabId) return null;
    const { top, height } = event.currentTarget.getBoundingClientRect();
    return { tabId, position: event.clientY < top + height / 2 ? "before" : "after" };
  }
  const isOurs = (event: DragEvent) => event.dataTransfer.types.includes(dragType);

  return {
    draggedId,
    place,
    showsHandle: (tabId: string) => draggedId !== null || hoveredId === tabId,
    handleOf: (tabId: string) => ({
      draggable: true,
      onDragStart(event: DragEvent) {
        clearTimeout(hover.current);
        event.dataTransfer.setData(dragType, tabId);
        event.dataTransfer.effectAllowed = "move";
        const row = event.currentTarget.closest("li");
        if (row) event.dataTransfer.setDragImage(row, 0, row.offsetHeight / 2);
        setDraggedId(tabId);
      },
      onDragEnd: end,
    }),
    rowOf: (tabId: string) => ({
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
      onDragOver(event: DragEvent) {
        if (!isOurs(event)) return;
        event.preventDefault();
        const next = placeOf(event, tabId);
        setPlace((last) => (last?.tabId === next?.tabId && last?.position === next?.position ? last : next));
      },
      onDrop(event: DragEvent) {
        if (!isOurs(event)) return;
        event.preventDefault();
        const target = placeOf(event, tabId);
        if (draggedId && target) store.set(tabsAtom, (tabs) => dropTab(tabs, draggedId, target));
        end();
      },
    }),
  };
}
