import { withChanges } from "../../../lib/with-changes";
import { nextScale } from "../next-scale";
import { pageInSight } from "../page-in-sight";

export interface PagesState {
  page: number;
  pageCount: number;
  scale: number;
  fitsWidth: boolean;
}

const [SMALLEST, LARGEST] = [0.05, 8];
const GAP = 12;

export type PageReader = ReturnType<typeof createPageReader>;

/** Pages one below the other in `container`, at the scale that the reader wants. Tells undefined for what has no pages. */
export function createPageReader(container: HTMLElement, changed: (state: PagesState | undefined) => void) {
  let host: HTMLElement | undefined;
  let pages: readonly HTMLElement[] = [];
  let scale = 1;
  /** Undefined while the pages fit. */
  let chosen: number | undefined;
  /** Nothing is drawn larger than it is before somebody wants that. */
  let largestFit = 1;
  let current = 0;
  let state: PagesState | undefined;
  const end = new AbortController();

  const widest = () => Math.max(...pages.map((page) => parseFloat(page.style.getPropertyValue("--page-width"))));
  function tell(): void {
    const places = pages.map((page) => page.getBoundingClientRect());
    current = pageInSight(places, container.getBoundingClientRect(), current);
    const next = { page: current + 1, pageCount: pages.length, scale, fitsWidth: chosen === undefined };
    state = pages.length > 0 ? withChanges(state ?? next, next) : undefined;
    changed(state);
  }
  /** What stands at `x` and `y` of the container stays there. */
  function draw(x = container.clientWidth / 2, y = 0): void {
    // In a hidden tab there is no room yet.
    if (!host || pages.length === 0 || container.clientWidth === 0) return;
    const before = scale;
    scale = chosen ?? Math.min(largestFit, (container.clientWidth - 2 * GAP) / widest());
    host.style.setProperty("--scale", String(scale));
    const { scrollLeft, scrollTop } = container;
    container.scrollTo((scrollLeft + x) * (scale / before) - x, (scrollTop + y) * (scale / before) - y);
    tell();
  }
  function choose(next: number | undefined, ...place: [x?: number, y?: number]): void {
    chosen = next && Math.min(LARGEST, Math.max(SMALLEST, next));
    draw(...place);
  }

  const observer = new ResizeObserver(() => draw());
  observer.observe(container);
  container.addEventListener("scroll", tell, { signal: end.signal, passive: true });
  container.addEventListener(
    "wheel",
    (event) => {
      if (!(event.ctrlKey || event.metaKey) || pages.length === 0) return;
      event.preventDefault();
      const { left, top } = container.getBoundingClientRect();
      choose(scale * Math.exp(-event.deltaY / 300), event.clientX - left, event.clientY - top);
    },
    { signal: end.signal, passive: false },
  );

  return {
    /** Another document, or another version of it, lies in the shadow tree of this element. */
    open(next: HTMLElement): void {
      host = next;
      pages = [...next.shadowRoot!.querySelectorAll<HTMLElement>("main > :is(.paper, .slide)")];
      host.toggleAttribute("scaled", pages.length > 0);
      draw();
      tell();
    },
    goTo(page: number): void {
      current = Math.min(Math.max(page, 1), pages.length) - 1;
      pages[current]?.scrollIntoView({ block: "start", inline: "nearest" });
      tell();
    },
    zoom: (direction: "in" | "out") => choose(nextScale(scale, direction)),
    fitWidth(): void {
      largestFit = LARGEST;
      choose(undefined);
    },
    end(): void {
      end.abort();
      observer.disconnect();
    },
  };
}
