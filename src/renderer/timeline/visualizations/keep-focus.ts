import { useEffect, type RefObject } from "react";

/** So long after a click in a frame the browser lets it take the focus again. */
const grantMs = 5000;

/**
 * The person may be writing elsewhere by then. They get the focus back, and the frame none until they point at it or
 * tab to it.
 */
export function useKeptFocus(frameRef: RefObject<HTMLIFrameElement | null>): void {
  useEffect(() => {
    const frame = frameRef.current!;
    let last: EventTarget | null = null;
    let actedAt = -Infinity;
    const remember = ({ target }: FocusEvent) => (last = target);
    const allow = () => (frame.inert = false);
    function act(event: Event) {
      const isTab = event instanceof KeyboardEvent && event.key === "Tab";
      if (isTab) allow();
      actedAt = isTab ? -Infinity : performance.now();
    }
    function giveBack() {
      const isTaken = document.activeElement === frame && !frame.matches(":hover");
      if (!isTaken || performance.now() - actedAt > grantMs || !(last instanceof HTMLElement)) return;
      frame.inert = true;
      last.focus({ preventScroll: true });
    }
    // The browser has not moved the focus yet when it tells of it.
    const look = () => setTimeout(giveBack);
    document.addEventListener("focusin", remember);
    document.addEventListener("pointerdown", act, true);
    document.addEventListener("keydown", act, true);
    frame.parentElement!.addEventListener("pointermove", allow);
    window.addEventListener("blur", look);
    return () => {
      document.removeEventListener("focusin", remember);
      document.removeEventListener("pointerdown", act, true);
      document.removeEventListener("keydown", act, true);
      frame.parentElement?.removeEventListener("pointermove", allow);
      window.removeEventListener("blur", look);
    };
  }, [frameRef]);
}
