import type { HyperlinkTarget } from "@silurus/ooxml/docx";
import { desktopAPI } from "../../../../lib/desktop-api";
import { pageInSight } from "../../page-in-sight";
import type { OfficeViewer, OfficeViewerEvents, ScrollWay } from "../office-viewer";

/** Draws the bytes of a document in an element. Fails when they are none of its kind. */
export type OpenViewer = (
  container: HTMLElement,
  bytes: ArrayBuffer,
  events: OfficeViewerEvents,
) => Promise<OfficeViewer>;

export const zoomRange = { zoomMin: 0.1, zoomMax: 8 } as const;

/** The view decides what a change of its width means for the scale. */
export const paper = { ...zoomRange, enableTextSelection: true, refitOnResize: false, gap: 12 } as const;

/** Links to the web open in the person's browser; where one inside the document leads only its kind knows. */
export function followLink(showInside: (target: Extract<HyperlinkTarget, { kind: "internal" }>) => void) {
  return (target: HyperlinkTarget): void => {
    if (target.kind === "internal") showInside(target);
    else if (/^(https?|mailto):/i.test(target.url)) void desktopAPI.openExternal(target.url);
  };
}

/**
 * Small pages are drawn with more points than the screen may have. Formulas are pictures to the library, which leaves
 * out whole lines of them where it makes them small.
 */
export function finely<Options extends { width?: number; dpr?: number }>(options?: Options) {
  const { width = 0, dpr = devicePixelRatio } = options ?? {};
  return { ...options, dpr: width < 1000 ? Math.max(2, dpr) : dpr };
}

/** Nobody tells when a worker has died. No page takes this long. */
const longestDrawingMs = 30_000;

/** Counts what a viewer has its document draw, and tells when nothing is left to draw. */
export function countDrawing<Details extends unknown[], Picture>(draw: (...details: Details) => Promise<Picture>) {
  let pending = 0;
  return {
    async draw(...details: Details): Promise<Picture> {
      pending++;
      let limit: number | undefined;
      const tooLate = new Promise<never>((_, reject) => {
        limit = window.setTimeout(() => reject(new Error("页面一直没有画出来")), longestDrawingMs);
      });
      try {
        return await Promise.race([draw(...details), tooLate]);
      } finally {
        clearTimeout(limit);
        pending--;
      }
    },
    async whenDrawn(): Promise<void> {
      do await painted();
      while (pending > 0);
      await painted();
    },
  };
}

/** Two frames: one in which viewers begin to draw, and one that shows it. Pages out of sight have none. */
async function painted(): Promise<void> {
  for (let frame = 0; frame < 2; frame++) {
    await new Promise((resolve) => {
      requestAnimationFrame(resolve);
      setTimeout(resolve, 100);
    });
  }
}

/** The element inside of which a viewer moves its pages. */
export function scrollerIn(container: HTMLElement): HTMLElement {
  const elements = [...container.querySelectorAll<HTMLElement>("div")];
  return elements.find((element) => getComputedStyle(element).overflowY === "auto") ?? container;
}

interface Pages {
  count(): number;
  /** In points of the screen, at full size. */
  heightOf(index: number): number;
  getScale(): number;
  scrollTo(index: number, way?: ScrollWay): void;
}

/** Knows at which page the reader is. To the library that is one of which a last strip is left at the top. */
export function followPages(scroller: HTMLElement, pages: Pages, tell: OfficeViewerEvents["onVisiblePartChange"]) {
  let current = 0;
  function inSight(): number {
    const scale = pages.getScale();
    let end = 0;
    const places = Array.from({ length: pages.count() }, (_, index) => {
      const top = end + paper.gap;
      end = top + pages.heightOf(index) * scale;
      return { top, bottom: end };
    });
    const { scrollTop: top, clientHeight } = scroller;
    current = pageInSight(places, { top, bottom: top + clientHeight }, current);
    return current;
  }
  scroller.addEventListener("scroll", () => tell(inSight(), pages.count()), { passive: true });
  return {
    inSight,
    goTo(index: number, way?: ScrollWay): void {
      current = index;
      pages.scrollTo(index, way);
      // Where it was in sight already, nothing scrolls.
      tell(index, pages.count());
    },
  };
}

export const widthFor = (scroller: HTMLElement): number => scroller.clientWidth - 2 * paper.gap;
