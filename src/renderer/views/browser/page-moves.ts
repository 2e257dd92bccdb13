import { useEffect, useEffectEvent, type MouseEvent } from "react";
import { isMac } from "../../lib/platform";
import { isInOverlay } from "../../state/keys";

/** Where a page can go. A direction is missing when there is nothing. */
export interface PageMoves {
  back: (() => void) | undefined;
  forward: (() => void) | undefined;
  reload(): void;
}

/** What every browser does with these keys, and nobody changes. Left alone, some of them would move the whole window. */
export function usePageKeys(isActive: boolean, moves: PageMoves): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const move = moveOf(event);
    if (!move) return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat && !isInOverlay(event.target)) moves[move]?.();
  });
  useEffect(() => {
    if (!isActive) return;
    const listen = (event: KeyboardEvent) => take(event);
    window.addEventListener("keydown", listen, true);
    return () => window.removeEventListener("keydown", listen, true);
  }, [isActive]);
}

function moveOf({ key, target, altKey, metaKey, ctrlKey, shiftKey }: KeyboardEvent): keyof PageMoves | undefined {
  if (ctrlKey || shiftKey) return undefined;
  if (key === "F5" && !altKey && !metaKey) return "reload";
  // Beside the page, Alt and an arrow lead to the next part of the window.
  const isInPage = target === document.body || (target as Element).closest("[data-page-entrance]") !== null;
  if (!isInPage || altKey === metaKey || metaKey !== isMac()) return undefined;
  if (key === (isMac() ? "[" : "ArrowLeft")) return "back";
  return key === (isMac() ? "]" : "ArrowRight") ? "forward" : undefined;
}

/** Many mice have a button for each direction. */
export function sideButtons({ back, forward }: PageMoves) {
  function take(event: MouseEvent): void {
    if (event.button < 3) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.type === "mouseup") (event.button === 3 ? back : forward)?.();
  }
  return { onMouseDownCapture: take, onMouseUpCapture: take };
}
