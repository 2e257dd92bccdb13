import { useLayoutEffect, useRef, type RefObject } from "react";
import { isMotionReduced } from "../../../lib/reduced-motion";

const slide = { duration: 160, easing: "ease-out" };

/** Lets tabs slide to their new places when their order changes, from wherever they are seen at that moment. */
export function useSlidingTabs(strip: RefObject<HTMLElement | null>, order: readonly unknown[]): void {
  const before = useRef<{ width: number; places: Map<string, number> }>(null);

  useLayoutEffect(() => {
    const tabs = [...strip.current!.querySelectorAll<HTMLElement>("[data-tab-id]")];
    const previous = before.current;
    function note(): void {
      const places = new Map(tabs.map((tab) => [tab.dataset.tabId!, tab.offsetLeft]));
      before.current = { width: strip.current!.clientWidth, places };
    }
    // The order is the same, perhaps with more behind it. Asked for their places here, the page would lay all out at once;
    // the observer tells when a frame is laid out.
    if (previous && [...previous.places.keys()].every((id, place) => tabs[place]?.dataset.tabId === id)) {
      const frames = new ResizeObserver(note);
      frames.observe(strip.current!);
      return () => frames.disconnect();
    }
    note();
    // In a strip of another width every tab has moved, and nobody moved it.
    if (previous?.width !== before.current!.width || isMotionReduced()) return;

    for (const tab of tabs) {
      const place = previous.places.get(tab.dataset.tabId!);
      if (place === undefined || tab.dataset.tabDragging) continue;
      const underWay = new DOMMatrix(getComputedStyle(tab).transform).m41;
      const distance = place + underWay - tab.offsetLeft;
      tab.getAnimations().forEach((animation) => animation instanceof CSSTransition || animation.cancel());
      if (Math.abs(distance) >= 0.5) tab.animate({ transform: [`translateX(${distance}px)`, "none"] }, slide);
    }
  }, [strip, order]);
}
