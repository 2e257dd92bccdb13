import { useLayoutEffect, useRef, type RefObject } from "react";
import { isMotionReduced } from "../../../lib/reduced-motion";

const slide = { duration: 160, easing: "ease-out" };

/** Lets tabs slide to their new places when their order changes, from wherever they are seen at that moment. */
export function useSlidingTabs(strip: RefObject<HTMLElement | null>, order: readonly unknown[]): void {
  const before = useRef<{ width: number; places: Map<string, number> }>(null);

  useLayoutEffect(() => {
    const { clientWidth: width } = strip.current!;
    const tabs = [...strip.current!.querySelectorAll<HTMLElement>("[data-tab-id]")];
    const previous = before.current;
    before.current = { width, places: new Map(tabs.map((tab) => [tab.dataset.tabId!, tab.offsetLeft])) };
    // In a strip of another width every tab has moved, and nobody moved it.
    if (previous?.width !== width || isMotionReduced()) return;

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
