import { useLayoutEffect, useState, type RefObject } from "react";

/** Whether an element scrolls sideways. `content` changes whenever there may be more or less in it. */
export function useIsOverflowing(element: RefObject<HTMLElement | null>, content: unknown): boolean {
  const [isOverflowing, setIsOverflowing] = useState(false);
  useLayoutEffect(() => {
    const measured = element.current!;
    // The observer also tells of what it begins to observe, once the frame is laid out. Asked here, the page would lay
    // it out at once.
    const sizes = new ResizeObserver(() => setIsOverflowing(measured.scrollWidth > measured.clientWidth));
    sizes.observe(measured);
    return () => sizes.disconnect();
  }, [element, content]);
  return isOverflowing;
}
