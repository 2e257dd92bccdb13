import { useLayoutEffect, useState, type RefObject } from "react";

/** Where people write and answer, at the lower edge of the window. */
const places = new Set<HTMLElement>();
const floating = new Set<() => void>();
const tellAll = () => floating.forEach((place) => place());
const sizes = new ResizeObserver(tellAll);

/** The `ref` of a place that nothing in the window's corner may cover. It is as wide as what can be seen beside it. */
export function keepClear(place: HTMLElement | null) {
  if (!place) return;
  places.add(place);
  sizes.observe(place);
  return () => {
    places.delete(place);
    sizes.unobserve(place);
    tellAll();
  };
}

const margin = 16;
const gap = 8;

/** Conversations keep this room free at their end, or the box would cover the last reply. */
const leaveRoom = (height: number) => document.documentElement.style.setProperty("--covered-bottom", `${height}px`);

/** How far from the lower edge a box in the right corner of the window stands: above what it would cover. */
export function useClearBottom(box: RefObject<HTMLElement | null>): number {
  const [bottom, setBottom] = useState(margin);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    function place(): void {
      const { left, height } = element!.getBoundingClientRect();
      const covered = [...places].filter(({ children }) =>
        [...children].some((child) => child.getBoundingClientRect().right > left),
      );
      const top = Math.min(innerHeight, ...covered.map((each) => each.getBoundingClientRect().top));
      // Where there is no room above, it stays in the window all the same.
      leaveRoom(covered.length > 0 ? height + gap : 0);
      setBottom(Math.max(margin, Math.min(innerHeight - top + gap, innerHeight - height - margin)));
    }
    floating.add(place);
    sizes.observe(element);
    window.addEventListener("resize", place);
    place();
    return () => {
      floating.delete(place);
      leaveRoom(0);
      sizes.unobserve(element);
      window.removeEventListener("resize", place);
    };
  }, [box]);
  return bottom;
}
