/**
 * Finds text on drawn pages, and on the cards beside them. Over each page in sight lies its text, run by run and invisible:
 * what was found is marked there. The other pages are read without being drawn.
 */
import { createHighlights } from "../find/highlights";
import type { TextPart } from "../find/marks";
import type { PlaceInView, ViewText } from "../find/view-text";
import { blocksOf, runsAt, writtenText, type DrawnBlock, type DrawnRun } from "./drawn-blocks";

/** The pages or slides of a document. */
interface DrawnPages {
  /** Resolves once there is none to come. */
  count(): Promise<number>;
  runsOf(page: number): Promise<readonly (DrawnRun | null)[]>;
  show(page: number): void;
  inSight(): number;
}

export function createDrawnText(container: HTMLElement, pages: DrawnPages): ViewText & { end(): void } {
  const marks = createHighlights();
  let reading: Promise<readonly DrawnBlock[]> | undefined;
  let blocks: readonly DrawnBlock[] = [];
  let runsOfPages: (readonly (DrawnRun | null)[])[] = [];
  let places: readonly PlaceInView[] = [];
  let active = -1;
  /** Of each page what is marked there, and to which place that belongs. */
  let parts = new Map<number, (ReturnType<typeof runsAt>[number] & { place: number })[]>();
  /** The reader has asked for the active place, which may not be drawn yet. */
  let isLeading = false;

  async function readBlocks(): Promise<readonly DrawnBlock[]> {
    const count = await pages.count();
    runsOfPages = [];
    // A page that cannot be drawn says so in its place.
    for (let page = 0; page < count; page++) runsOfPages.push(await pages.runsOf(page).catch(() => []));
    return (blocks = blocksOf(runsOfPages));
  }
  const read = () => (reading ??= readBlocks());

  function drawMarks(): void {
    const drawn = new Map<number, (TextPart & { place: number })[]>();
    for (const surface of container.querySelectorAll<HTMLElement>("[data-ooxml-selection-surface]")) {
      const { pageIndex, slideIndex } = surface.dataset;
      const page = Number(pageIndex ?? slideIndex);
      const its = parts.get(page) ?? [];
      const runs = its.length > 0 ? surface.querySelectorAll("[data-ooxml-selection-run]") : [];
      for (const { run, from, to, place } of its) {
        const remark = runsOfPages[page]?.[run]?.remark;
        const node = (remark ? remarkBeside(surface, remark) : runs[run])?.firstChild;
        if (!(node instanceof Text) || node.length < to) continue;
        drawn.set(place, [...(drawn.get(place) ?? []), { node, from, to, place }]);
      }
    }
    marks.show([...drawn.values()]);
    marks.activate([...drawn.keys()].indexOf(active), isLeading);
    if (drawn.has(active)) isLeading = false;
  }
  // Pages are drawn anew whenever they come into sight or change their size.
  const observer = new MutationObserver(() => parts.size > 0 && drawMarks());
  observer.observe(container, { childList: true, subtree: true });

  return {
    read: async function* () {
      for (const { text } of await read()) yield text;
    },
    whole: () => (blocks.length > 0 ? writtenText(blocks) : read().then(writtenText)),
    mark(found, nowActive, isLed) {
      if (found !== places) {
        places = found;
        parts = Map.groupBy(
          places.flatMap(({ part, from, to }, place) =>
            runsAt(blocks[part]!, from, to).map((run) => ({ ...run, place })),
          ),
          ({ page }) => page,
        );
      }
      [active, isLeading] = [nowActive, isLed];
      drawMarks();
      const led = isLeading ? places[active] : undefined;
      if (led) pages.show(runsAt(blocks[led.part]!, led.from, led.to)[0]!.page);
    },
    nearest(found) {
      const page = pages.inSight();
      return Math.max(
        found.findIndex(({ part }) => blocks[part]!.pieces.at(-1)!.page >= page),
        0,
      );
    },
    end() {
      observer.disconnect();
      marks.clear();
    },
  };
}

function remarkBeside(page: Element, { thread, message }: NonNullable<DrawnRun["remark"]>): Element | undefined {
  const cards = page.parentElement!.querySelectorAll<HTMLElement>("[data-ooxml-comment-card]");
  const card = [...cards].find(({ dataset }) => dataset.ooxmlCommentId === thread);
  return card?.querySelectorAll("[data-ooxml-comment-part=body]")[message];
}
