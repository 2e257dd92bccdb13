import { useCallback, useState } from "react";
import type { Size } from "./canvas-view";

/** How much room the element with the ref `measure` has; undefined until it is there. */
export function useRoom() {
  const [room, setRoom] = useState<Size>();
  const measure = useCallback((element: HTMLDivElement) => {
    const sizes = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return { room, measure };
}
