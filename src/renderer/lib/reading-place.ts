import { lastIndexWhere } from "./last-index-where";

/** A view of a text that scrolls. Its places are lines of that text, counted from 0, with the share of a line. */
export interface ScrolledText {
  placeAtTop(): number;
  /** Brings a place to the top, and keeps it there while the text is still being drawn. Returns the end of that. */
  holdAtTop(place: number): () => void;
}

/** Where somebody reads a text, while one view of it takes the place of another. */
export interface ReadingPlace {
  /** Shows the place in this view. Call what it returns while the view still stands: it notes where the reader is. */
  enter(view: ScrolledText): () => void;
}

const acts = ["pointerdown", "wheel", "keydown"] as const;

export function createReadingPlace(): ReadingPlace {
  let place = 0;
  return {
    enter(view) {
      const release = view.holdAtTop(place);
      let shown: number | undefined;
      const untilFirstAct = new AbortController();
      function takeOver(): void {
        untilFirstAct.abort();
        release();
        shown = view.placeAtTop();
      }
      for (const act of acts) {
        window.addEventListener(act, takeOver, { capture: true, passive: true, signal: untilFirstAct.signal });
      }
      return () => {
        if (shown === undefined) takeOver();
        const reached = view.placeAtTop();
        // Near its end a text cannot scroll far enough. Whoever only looks to and fro still comes back to the same place.
        if (reached !== shown) place = reached;
      };
    },
  };
}

/** An element that is drawn for the text from this line on. */
export interface DrawnLine {
  line: number;
  element: Element;
}

/**
 * For a text whose parts are drawn by elements in the order of their lines. `read` tells of those that are there by
 * now, and of how many lines they have; `arrived` gets the one that was looked for.
 */
export function drawnText(
  scroller: HTMLElement,
  content: Element,
  read: () => { lines: readonly DrawnLine[]; lineCount: number },
  arrived?: (element: Element) => void,
): ScrolledText {
  const topOf = (element: Element) =>
    element.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;
  /** The part with this index reaches from here to there. */
  function reachOf({ lines, lineCount }: ReturnType<typeof read>, index: number) {
    const { line, element } = lines[index]!;
    const next = lines[index + 1];
    const end = next ? topOf(next.element) : element.getBoundingClientRect().height + topOf(element);
    return { line, lineAfter: next?.line ?? lineCount, top: topOf(element), height: end - topOf(element) };
  }
  return {
    placeAtTop() {
      const drawn = read();
      const index = lastIndexWhere(drawn.lines, ({ element }) => topOf(element) <= scroller.scrollTop);
      if (index < 0) return 0;
      const { line, lineAfter, top, height } = reachOf(drawn, index);
      return line + Math.min(1, (scroller.scrollTop - top) / Math.max(height, 1)) * (lineAfter - line);
    },
    holdAtTop(place) {
      if (place === 0) return () => {};
      let goal: Element | undefined;
      function apply(): void {
        const drawn = read();
        const index = lastIndexWhere(drawn.lines, ({ line }) => line <= place);
        if (index < 0) return;
        const { line, lineAfter, top, height } = reachOf(drawn, index);
        scroller.scrollTop = top + (height * (place - line)) / Math.max(lineAfter - line, 1);
        const { element } = drawn.lines[index]!;
        if (place < drawn.lineCount && element !== goal) arrived?.((goal = element));
      }
      apply();
      const resizes = new ResizeObserver(apply);
      resizes.observe(content);
      return () => resizes.disconnect();
    },
  };
}
