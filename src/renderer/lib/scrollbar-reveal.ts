/*
 * Marks an element with data attributes while its scrollbar should show. Gestures on
 * `watchElement` and calls to `reveal` set the scrolling mark and restart the one timer that takes
 * it off again, while pointer movement near the right edge sets the hover mark on its own. All
 * listeners hang on one abort signal, so `dispose` drops them together before it clears the timer
 * and both marks.
 */
import { isWindows } from "./platform";

const idleMs = 1_250;
const leastHoverWidth = 12;
const usualWidth = 6;
const scrollKeys: ReadonlySet<string> = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);

export interface ScrollbarReveal {
  reveal(): void;
  isVisible(): boolean;
  dispose(): void;
}

interface RevealOptions {
  idleMs?: number;
  /** Where the user's input shows the scrollbar; without it only `reveal` does. */
  watchElement?: HTMLElement;
}

/**
 * Shows an element's scrollbar while the user scrolls or points at it. The marks `data-scrolling` and
 * `data-scrollbar-hover` on the element tell the styles.
 */
export function attachScrollbarReveal(element: HTMLElement, options: RevealOptions = {}): ScrollbarReveal {
  const { watchElement } = options;
  const end = new AbortController();
  const passively = { passive: true, signal: end.signal };
  let hiding: number | undefined;

  const isVisible = () => element.dataset.scrolling === "true";
  function reveal() {
    element.dataset.scrolling = "true";
    // Each reveal starts the wait anew, so the mark goes `idleMs` after the last one and not after
    // the first.
    clearTimeout(hiding);
    hiding = window.setTimeout(() => delete element.dataset.scrolling, options.idleMs ?? idleMs);
  }

  if (watchElement) {
    const onScrollGesture = ({ target }: Event) => {
      // A gesture over a nested region that scrolls by itself would not move this element, so its
      // scrollbar stays hidden.
      if (!scrollsInside(target, watchElement)) reveal();
    };
    watchElement.addEventListener("wheel", onScrollGesture, passively);
    watchElement.addEventListener("touchmove", onScrollGesture, passively);
    // A press on the element itself can only be on its scrollbar or its empty places.
    watchElement.addEventListener("pointerdown", ({ target }) => target === watchElement && reveal(), passively);
    watchElement.addEventListener("keydown", ({ key }) => scrollKeys.has(key) && reveal(), { signal: end.signal });
  }

  if (!isWindows() && (!watchElement || watchElement === element)) {
    element.addEventListener(
      "pointermove",
      ({ clientX, clientY }) => {
        const { top, bottom, right } = element.getBoundingClientRect();
        // The strip is at least 12 pixels wide: a 6 pixel scrollbar on an element ending at x =
        // 300 reacts from 288 to 300.
        const strip = Math.max(scrollbarWidth(element), leastHoverWidth);
        const isOver = clientY >= top && clientY <= bottom && clientX <= right && clientX >= right - strip;
        if (isOver) element.dataset.scrollbarHover = "true";
        else delete element.dataset.scrollbarHover;
      },
      passively,
    );
    element.addEventListener("pointerleave", () => delete element.dataset.scrollbarHover, passively);
  }

  return {
    reveal,
    isVisible,
    dispose() {
      end.abort();
      clearTimeout(hiding);
      delete element.dataset.scrolling;
      delete element.dataset.scrollbarHover;
    },
  };
}

export function scrollsInside(target: EventTarget | null, outer: HTMLElement): boolean {
  // The walk ends before `outer`, whose own overflow does not count. A null target answers false.
  for (let at = target as Element | null; at && at !== outer; at = at.parentElement) {
    const { overflowY } = getComputedStyle(at);
    if ((overflowY === "auto" || overflowY === "scroll") && at.scrollHeight > at.clientHeight) return true;
  }
  return false;
}

function scrollbarWidth(element: HTMLElement): number {
  const width = parseFloat(getComputedStyle(element).getPropertyValue("--scrollbar-size"));
  // A missing or unreadable property parses to NaN, which fails this comparison just as 0 does,
  // and gives the usual width.
  return width > 0 ? width : usualWidth;
}
