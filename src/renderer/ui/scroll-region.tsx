/*
 * Wraps a div so that one callback ref serves both the scrollbar helper and whatever ref the
 * caller passes.
 */
import { useCallback, type ComponentProps } from "react";
import { attachScrollbarReveal } from "../lib/scrollbar-reveal";

/** Scrolls its content. The scrollbar shows while the user scrolls or points at it, not when the program scrolls. */
export function ScrollRegion({ className = "", ref, ...region }: ComponentProps<"div">) {
  const attach = useCallback(
    (element: HTMLDivElement) => {
      const scrollbar = attachScrollbarReveal(element, { watchElement: element });
      // A scroll event does not tell who caused it, so it only prolongs a scrollbar that already
      // shows.
      const keep = () => scrollbar.isVisible() && scrollbar.reveal();
      element.addEventListener("scroll", keep, { passive: true });
      const release = typeof ref === "function" ? ref(element) : undefined;
      if (ref && typeof ref === "object") ref.current = element;
      // React calls this instead of passing null to the ref, so the caller's ref is let go here,
      // by its own cleanup if it returned one.
      return () => {
        element.removeEventListener("scroll", keep);
        scrollbar.dispose();
        if (typeof release === "function") release();
        else if (typeof ref === "function") ref(null);
        else if (ref) ref.current = null;
      };
    },
    [ref],
  );
  return (
    <div
      {...region}
      ref={attach}
      className={`riziro-scroll-region overflow-y-auto focus-visible:-outline-offset-2 ${className}`}
    />
  );
}
