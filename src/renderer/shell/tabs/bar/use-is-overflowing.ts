import { useLayoutEffect, useState, type RefObject } from "react";

/** Whether an element scrolls sideways. `content` changes whenever there may be more or less in it. */
export function useIsOverflowing(element: RefObject<HTMLElement | null>, content: unknown): boolean {
  const [isOverflowing, setIsOverflowing] = useState(false);
  useLayoutEffect(() => {
    const measure = () => setIsOverflowing(element.current!.scrollWidth > element.current!.clientWidth);
    const sizes = new ResizeObserver(measure);
    sizes.observe(element.current!);
    measure();
    return () => sizes.disconnect();
  }, [element, content]);
  return isOverflowing;
}
