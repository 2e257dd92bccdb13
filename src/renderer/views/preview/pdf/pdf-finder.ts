/*
 * Makes the library's find controller match with a pattern that tolerates blanks beside Chinese
 * characters, and turns its events into promises. The finder sends its requests over the event bus
 * and then reads matches and the selected place off the controller, counting places through the
 * document instead of by page.
 */
import { PDFFindController, type EventBus } from "pdfjs-dist/web/pdf_viewer.mjs";
import type { PreviewFinder } from "../preview-view";
import { airyPattern } from "./airy-pattern";

const PENDING = 3;

export class TextFinder extends PDFFindController {
  override match(query: string, pageContent: string): { index: number; length: number }[] {
    // matchAll throws on a pattern without the g flag, so both cases carry it.
    const flags = (this.state as { caseSensitive: boolean } | null)?.caseSensitive ? "gu" : "giu";
    const found = pageContent.matchAll(new RegExp(airyPattern(query), flags));
    return Array.from(found, ({ index, 0: { length } }) => ({ index, length }));
  }
}

/** Searches all pages, drawn or not; a page breaks its lines into many pieces, over which the library looks. */
export function createPdfFinder(eventBus: EventBus, controller: TextFinder): PreviewFinder {
  let search = { query: "", caseSensitive: false };
  /** The library goes to the first place by itself. */
  let isAtFirst = false;

  const ask = (type: "" | "again", findPrevious: boolean) =>
    eventBus.dispatch("find", { source: null, type, ...search, highlightAll: true, findPrevious });
  // With 3, 0 and 4 matches on the first pages, page index 2 gives 3. Infinity takes in all pages
  // and gives 7.
  const countBefore = (page: number) =>
    (controller.pageMatches as unknown[][]).slice(0, page).reduce((sum, matches) => sum + matches.length, 0);

  // Counted from 0: with 3 matches on earlier pages, the second one on its page is 3 + 1 = 4.
  // Undefined while nothing is selected.
  function current(): number | undefined {
    const { pageIdx, matchIdx } = controller.selected as { pageIdx: number; matchIdx: number };
    return matchIdx < 0 ? undefined : countBefore(pageIdx) + matchIdx;
  }

  return {
    find(query, { caseSensitive }) {
      search = { query, caseSensitive };
      isAtFirst = true;
      return new Promise((resolve) => {
        eventBus.on("updatefindmatchescount", () => resolve(countBefore(Infinity)), { once: true });
        ask("", false);
      });
    },
    step(direction) {
      // The first step forward after a search moves nothing and reports the place already
      // selected. A step back asks the library at once.
      const isThere = isAtFirst && direction === "next";
      isAtFirst = false;
      if (isThere) return Promise.resolve(current());
      return new Promise((resolve) => {
        function hear({ state }: { state: number }): void {
          // Keeps listening while the search is under way; the listener goes with the first other
          // state.
          if (state === PENDING) return;
          eventBus.off("updatefindcontrolstate", hear);
          resolve(current());
        }
        eventBus.on("updatefindcontrolstate", hear);
        ask("again", direction === "previous");
      });
    },
    clear: () => eventBus.dispatch("findbarclose", { source: null }),
  };
}
