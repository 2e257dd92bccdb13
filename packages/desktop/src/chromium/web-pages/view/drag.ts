import { resolve } from "node:path";
import type { DevToolsEvent, DevToolsSession } from "../../../devtools";
import type { Protocol } from "devtools-protocol";

type DragData = Protocol.Input.DragData;
type DragEventType = Protocol.Input.DispatchDragEventRequest["type"];

const unknownFile = resolve("/file");

interface Point {
  x: number;
  y: number;
  modifiers: number;
}

/** What the person drags within the page. The browser hands it over, because no system drags it for a page out of sight. */
export function createDrag(devtools: DevToolsSession) {
  let dragged: { data: DragData; isEntered: boolean } | undefined;

  const tell = (type: DragEventType, data: DragData, { x, y, modifiers }: Point) =>
    devtools.tell("Input.dispatchDragEvent", { type, x, y, data, modifiers });

  return {
    receive({ name, payload }: DevToolsEvent): void {
      if (name === "Input.dragIntercepted") dragged = { data: payload.data, isEntered: false };
    },
    /** False when nothing is dragged, so that the pointer only moves. */
    move(point: Point): boolean {
      if (!dragged) return false;
      if (!dragged.isEntered) tell("dragEnter", dragged.data, point);
      dragged.isEntered = true;
      tell("dragOver", dragged.data, point);
      return true;
    },
    drop(point: Point): void {
      if (dragged?.isEntered) tell("drop", dragged.data, point);
      dragged = undefined;
    },
    /** Files that come from outside. The window learns which only when they are dropped, but pages look for some before. */
    bring(type: DragEventType, files: readonly string[], point: Point): void {
      tell(type, { items: [], files: type === "drop" ? [...files] : [unknownFile], dragOperationsMask: 1 }, point);
    },
  };
}
