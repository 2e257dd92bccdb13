/** What a turn of the wheel is: a notch of a plain mouse wheel, or a piece of a movement that is smooth by itself. */
export type GestureKind = "tick" | "pixel";

const PAUSE_MS = 150;
const LINE_PIXELS = 40;
const LARGEST_STEP = 600;

type Wheel = Pick<WheelEvent, "deltaY" | "deltaMode">;

interface GestureReader {
  /** Answers the kind of the whole gesture, and whether it has just turned out to be a smooth one after all. */
  read(wheel: Wheel, gapMs: number): { kind: GestureKind; hasTurned: boolean };
}

/** Notches come in lines, or in equal and large numbers of pixels. */
function kindOf({ deltaY, deltaMode }: Wheel): GestureKind {
  const size = Math.abs(deltaY);
  return deltaMode !== 0 || (size >= 50 && Number.isInteger(size)) ? "tick" : "pixel";
}

export function createGestureReader(): GestureReader {
  let gesture: GestureKind | undefined;
  let lastSize: number | undefined;
  return {
    read(wheel, gapMs) {
      if (gapMs > PAUSE_MS) gesture = lastSize = undefined;
      const kind = kindOf(wheel);
      const size = Math.abs(wheel.deltaY);
      const isUneven = lastSize !== undefined && Math.abs(size - lastSize) > 2;
      const hasTurned = gesture === "tick" && (kind === "pixel" || isUneven);
      gesture = hasTurned ? "pixel" : (gesture ?? kind);
      lastSize = size;
      return { kind: gesture, hasTurned };
    },
  };
}

/** How far one event moves the target. Notches that follow each other quickly take longer steps. */
export function stepOf({ deltaY, deltaMode }: Wheel, kind: GestureKind, gapMs: number, pageHeight: number): number {
  const pixels = deltaY * (deltaMode === 1 ? LINE_PIXELS : deltaMode === 2 ? pageHeight : 1);
  const haste = kind === "tick" && gapMs < PAUSE_MS ? 1 + (0.6 * (PAUSE_MS - gapMs)) / PAUSE_MS : 1;
  return Math.max(-LARGEST_STEP, Math.min(LARGEST_STEP, pixels * haste));
}
