/*
 * Changes the stored width of the list by pointer or arrow keys. Both ways end in resize, which
 * keeps the width a whole number from 200 to 420.
 */
import { useAtom } from "jotai";
import { useRef, type KeyboardEvent, type PointerEvent } from "react";
import { listWidthAtom } from "./sidebar-atoms";

const NARROWEST = 200;
const WIDEST = 420;
const KEY_STEP = 16;

/** The edge of the list, to be dragged or moved with the arrow keys. */
export function WidthHandle() {
  const [width, setWidth] = useAtom(listWidthAtom);
  const grip = useRef<{ x: number; width: number } | null>(null);
  const resize = (next: number) => setWidth(Math.round(Math.max(NARROWEST, Math.min(WIDEST, next))));

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="侧边栏宽度"
      aria-valuenow={width}
      aria-valuemin={NARROWEST}
      aria-valuemax={WIDEST}
      tabIndex={0}
      onPointerDown={(event: PointerEvent) => {
        // Keeps the moves coming when the pointer leaves the thin strip. Losing the capture is
        // also what ends the drag.
        event.currentTarget.setPointerCapture(event.pointerId);
        // Moves are measured from this start, not from the last move. From 246, a pull of 200
        // stops at 420, and going back to a pull of 100 gives 346.
        grip.current = { x: event.clientX, width };
      }}
      onPointerMove={({ clientX }) => grip.current && resize(grip.current.width + clientX - grip.current.x)}
      onLostPointerCapture={() => (grip.current = null)}
      onKeyDown={(event: KeyboardEvent) => {
        // Other keys give undefined and pass through untouched.
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
        if (!step) return;
        event.preventDefault();
        event.stopPropagation();
        resize(width + step);
      }}
      className="absolute inset-y-0 -right-1 z-10 w-2 cursor-col-resize transition-colors hover:bg-hover"
    />
  );
}
