import { PDFFindController, type EventBus } from "pdfjs-dist/web/pdf_viewer.mjs";
import type { PreviewFinder } from "../preview-view";
import { airyPattern } from "./airy-pattern";

interface Found {
  matchesCount: { current: number; total: number };
}

const PENDING = 3;

export class TextFinder extends PDFFindController {
  override match(query: string, pageContent: string): { index: number; length: number }[] {
    const flags = (this.state as { caseSensitive: boolean } | null)?.caseSensitive ? "gu" : "giu";
    const found = pageContent.matchAll(new RegExp(airyPattern(query), flags));
    return Array.from(found, ({ index, 0: { length } }) => ({ index, length }));
  }
}

/** Searches all pages, drawn or not; a page breaks its lines into many pieces, over which the library looks. */
export function createPdfFinder(eventBus: EventBus): PreviewFinder {
  let search = { query: "", caseSensitive: false };
  /** The library goes to the first place by itself. */
  let isAtFirst = false;
  let current = 0;
  eventBus.on("updatefindcontrolstate", ({ matchesCount }: Found) => (current = matchesCount.current));

  const ask = (type: "" | "again", findPrevious: boolean) =>
    eventBus.dispatch("find", { source: null, type, ...search, highlightAll: true, findPrevious });

  return {
    find(query, { caseSensitive }) {
      search = { query, caseSensitive };
      isAtFirst = true;
      return new Promise((resolve) => {
        eventBus.on("updatefindmatchescount", ({ matchesCount }: Found) => resolve(matchesCount.total), { once: true });
        ask("", false);
      });
    },
    step(direction) {
      if (isAtFirst && direction === "next") {
        isAtFirst = false;
        return Promise.resolve(Math.max(current - 1, 0));
      }
      isAtFirst = false;
      return new Promise((resolve) => {
        function hear({ state, matchesCount }: Found & { state: number }): void {
          if (state === PENDING) return;
          eventBus.off("updatefindcontrolstate", hear);
          resolve(matchesCount.current > 0 ? matchesCount.current - 1 : undefined);
        }
        eventBus.on("updatefindcontrolstate", hear);
        ask("again", direction === "previous");
      });
    },
    clear: () => eventBus.dispatch("findbarclose", { source: null }),
  };
}
