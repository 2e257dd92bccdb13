/*
 * Lets a row be dragged before or after another one, with the state of the drag kept in one hook.
 * The handle remembers which row is under way, the targets work out from the pointer where it
 * would land, and the line is drawn from that place. A drop hands both to the caller's `drop`; the
 * order of the list is not changed here.
 */
import { useState, type DragEvent } from "react";

export interface DropPlace {
  id: string;
  position: "before" | "after";
}

export type RowDrag = ReturnType<typeof useRowDrag>;

/** Drags one row of a list beside another. Drags of another `dragType`, a file for example, are none of its business. */
export function useRowDrag(dragType: string, drop: (draggedId: string, place: DropPlace) => void) {
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [place, setPlace] = useState<DropPlace | null>(null);

  function end() {
    setDraggedId(null);
    setPlace(null);
  }
  function dropPlaceFor(event: DragEvent, id: string): DropPlace | null {
    if (!draggedId || draggedId === id) return null;
    const { top, height } = event.currentTarget.getBoundingClientRect();
    // The middle counts as the lower half: in a row with top 100 and height 40, 119 gives "before"
    // and 120 gives "after".
    return { id, position: event.clientY < top + height / 2 ? "before" : "after" };
  }
  // During a drag the browser tells only the types and not the data, which is why the id is kept
  // in state. It lists types in lower case, so `dragType` has to be written that way.
  const isOurs = (event: DragEvent) => event.dataTransfer.types.includes(dragType);

  return {
    draggedId,
    /** Where the dragged row would come to stand, for the row beside which that is. */
    lineAt: (id: string) =>
      place?.id === id && (
        <span
          data-drop-line={place.position}
          className={`pointer-events-none absolute inset-x-0 h-0.5 bg-primary ${place.position === "before" ? "top-0" : "bottom-0"}`}
        />
      ),
    handleOf: (id: string) => ({
      draggable: true,
      onDragStart(event: DragEvent) {
        event.dataTransfer.setData(dragType, id);
        event.dataTransfer.effectAllowed = "move";
        const row = event.currentTarget.closest("li");
        if (row) event.dataTransfer.setDragImage(row, 0, row.offsetHeight / 2);
        setDraggedId(id);
      },
      onDragEnd: end,
    }),
    targetOf: (id: string) => ({
      onDragOver(event: DragEvent) {
        if (!isOurs(event)) return;
        // Without this the browser allows no drop here.
        event.preventDefault();
        const next = dropPlaceFor(event, id);
        // This event repeats even while the pointer rests, and keeping the former object spares a
        // redraw each time.
        setPlace((last) => (last?.id === next?.id && last?.position === next?.position ? last : next));
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        // Moving onto a child of the row fires this too. A place that another row has set stays.
        if (!currentTarget.contains(relatedTarget as Node | null)) setPlace((last) => (last?.id === id ? null : last));
      },
      onDrop(event: DragEvent) {
        if (!isOurs(event)) return;
        event.preventDefault();
        const target = dropPlaceFor(event, id);
        if (draggedId && target) drop(draggedId, target);
        end();
      },
    }),
  };
}
