/*
 * Turns drags and arrow keys on a thin strip into new widths for its owner, who keeps the width
 * and passes it back in.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from "react";

const KEY_STEP = 16;

interface WidthHandleProps {
  label: string;
  /** The edge of its parent on which it lies. */
  edge: "left" | "right";
  width: number;
  narrowest: number;
  widest: number;
  onChange(width: number): void;
}

/** The edge of a panel, to be dragged or moved with the arrow keys. */
export function WidthHandle({ label, edge, width, narrowest, widest, onChange }: WidthHandleProps) {
  // Pointer position and width at the press, null without a drag. Measuring each move from here
  // keeps clamped steps from adding up.
  const grip = useRef<{ x: number; width: number } | null>(null);
  // On the left edge, moving right narrows the panel: from 300, 20 px to the right asks for 280.
  // `narrowest` is applied last, so it wins over `widest`.
  const move = (from: number, distance: number) =>
    onChange(Math.round(Math.max(narrowest, Math.min(widest, from + (edge === "left" ? -distance : distance)))));

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      aria-valuemin={narrowest}
      aria-valuemax={widest}
      title="拖动调整宽度"
      tabIndex={0}
      onPointerDown={(event: PointerEvent) => {
        if (event.button !== 0) return;
        // Capture keeps the moves coming once the pointer has left the strip.
        event.currentTarget.setPointerCapture(event.pointerId);
        grip.current = { x: event.clientX, width };
      }}
      onPointerMove={({ clientX }) => grip.current && move(grip.current.width, clientX - grip.current.x)}
      onLostPointerCapture={() => (grip.current = null)}
      onKeyDown={(event: KeyboardEvent) => {
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
        if (!step) return;
        event.preventDefault();
        event.stopPropagation();
        move(width, step);
      }}
      className={`absolute inset-y-0 z-10 w-2 cursor-col-resize transition-colors hover:bg-hover ${edge === "left" ? "-left-1" : "-right-1"}`}
    />
  );
}
