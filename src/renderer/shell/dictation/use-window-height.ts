/*
 * Measures the panel's three parts, lets fitHeight compute the window's height and asks the host
 * for it. The hook builds one fitting function per mounted panel and calls it when a part changes
 * size, when the window is resized, after a move and whenever the shown value changes. That
 * function remembers the last height asked for and the last text limit, so that repeated
 * measurements do not repeat the work.
 */
import { useEffect, useLayoutEffect, useRef, type RefObject } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { fitHeight } from "./window-height";

/** Keeps the window as high as what it shows, with the newest words in sight. */
export function useWindowHeight(shown: unknown): { panel: RefObject<HTMLElement | null>; tellMove(): void } {
  const panel = useRef<HTMLElement>(null);
  const fitting = useRef<ReturnType<typeof createFitting>>(null);
  useEffect(() => {
    const fit = (fitting.current = createFitting(panel.current!));
    // Observing a part reports it once at the start, which brings the first fit: the layout effect
    // below has already run by then and found no fitting function.
    const observer = new ResizeObserver(() => fit());
    for (const part of [panel.current!, ...panel.current!.children]) observer.observe(part);
    const refit = () => fit({ isAskedAgain: true });
    window.addEventListener("resize", refit);
    return () => {
      observer.disconnect();
      window.removeEventListener("resize", refit);
    };
  }, []);
  // Once maxHeight holds the text, its box stops growing and the observer stays silent, so new
  // words are scrolled into sight from here.
  useLayoutEffect(() => fitting.current?.(), [shown]);
  return { panel, tellMove: () => fitting.current?.({ isAskedAgain: true, isMoved: true }) };
}

/** For a panel of a header, a text and a bar below it. */
function createFitting(panel: HTMLElement): (how?: { isAskedAgain?: boolean; isMoved?: boolean }) => void {
  const [header, text, hintBar] = panel.children as unknown as [HTMLElement, HTMLElement, HTMLElement];
  let asked = 0;
  let limit: number | undefined;
  return ({ isAskedAgain = false, isMoved = false } = {}) => {
    const { paddingTop, paddingBottom } = getComputedStyle(panel);
    const { window, textLimit } = fitHeight({
      padding: parseFloat(paddingTop) + parseFloat(paddingBottom),
      header: header.offsetHeight,
      hintBar: hintBar.offsetHeight,
      text: text.scrollHeight,
      screen: screen.availHeight,
    });
    if ((limit === undefined) !== (textLimit === undefined) || Math.abs((limit ?? 0) - (textLimit ?? 0)) >= 2) {
      limit = textLimit;
      text.style.maxHeight = limit === undefined ? "" : `${limit}px`;
    }
    text.scrollTop = text.scrollHeight;
    // `asked` is the height requested, not the one the window has. After a resize or a move the
    // same number must therefore be sent again.
    if (!isAskedAgain && Math.abs(window - asked) < 1) return;
    asked = window;
    desktopAPI.resizeVoiceDictation({ height: window, isMoved }).catch((error: unknown) => {
      console.error("[语音输入] 窗口高度没能调整:", error);
    });
  };
}
