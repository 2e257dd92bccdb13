import { useStore } from "jotai";
import { useState, type DragEvent } from "react";
import { usePlaces } from "../session-places";
import { moveFiles, PATHS_DRAG_TYPE } from "./file-actions";

/** Rows that are dropped on the element move into the folder. */
export function useMoveTarget(folder: string) {
  const store = useStore();
  const { access } = usePlaces();
  const [isOver, setIsOver] = useState(false);
  function takes(event: DragEvent): boolean {
    if (!event.dataTransfer.types.includes(PATHS_DRAG_TYPE)) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  }
  const handlers = {
    onDragOver: (event: DragEvent) => setIsOver(takes(event)),
    onDragLeave: () => setIsOver(false),
    onDrop(event: DragEvent) {
      setIsOver(false);
      if (!takes(event)) return;
      const paths = JSON.parse(event.dataTransfer.getData(PATHS_DRAG_TYPE)) as string[];
      // A row that is let go where it was picked up.
      if (!paths.includes(folder)) void moveFiles(store, paths, folder, access);
    },
  };
  return { isOver, handlers };
}
