import type { PointerEvent } from "react";

/** Where the pointer holds the window. New words draw the page again meanwhile. */
let held: { x: number; y: number } | undefined;

/** Without a frame a window is moved by its header, which gets these. */
export function draggingWindow(onMoved = () => {}) {
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if ((event.target as Element).closest("button")) return;
      held = { x: event.screenX - window.screenX, y: event.screenY - window.screenY };
      event.currentTarget.setPointerCapture(event.pointerId);
    },
    onPointerMove(event: PointerEvent) {
      if (held) window.moveTo(event.screenX - held.x, event.screenY - held.y);
    },
    onPointerUp() {
      if (held) onMoved();
      held = undefined;
    },
  };
}
