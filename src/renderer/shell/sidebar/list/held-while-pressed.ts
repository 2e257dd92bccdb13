import { useEffect, useState } from "react";

/**
 * Rows change places as their runs begin and end, and a press and a release on two rows are a click on none. So what a
 * list shows stands still from `hold` until the button is let go.
 */
export function useHeldWhilePressed<Value>(value: Value): [shown: Value, hold: () => void] {
  const [held, setHeld] = useState<Value | null>(null);
  useEffect(() => {
    if (held === null) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    // The click follows the release.
    const letGo = () => setTimeout(() => setHeld(null));
    for (const type of ["pointerup", "pointercancel", "contextmenu"]) window.addEventListener(type, letGo, options);
    // Nobody is told of a release over a frame in the page.
    window.addEventListener("pointermove", ({ buttons }) => buttons === 0 && letGo(), options);
    return () => listening.abort();
  }, [held]);
  return [held ?? value, () => setHeld(value)];
}
