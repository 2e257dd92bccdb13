import type { PreviewFinder } from "../preview-view";
import { clearFindMatches, highlightFindMatches, markActiveFindMatch, setActiveFindMatch } from "./find-matches";

const QUIET_MS = 150;

/** Searches content that is drawn whole. */
export function drawnContent(container: HTMLElement): PreviewFinder {
  let marks: HTMLElement[] = [];
  let active = -1;
  let sought: unknown[] = [];
  let observer: MutationObserver | undefined;
  return {
    takesPatterns: true,
    async find(query, options) {
      marks = highlightFindMatches(container, query, options);
      // Content that has changed is searched again, and the reader is still at the same match.
      const isSame = sought[0] === query && sought[1] === options;
      sought = [query, options];
      active = isSame ? Math.min(active, marks.length - 1) : -1;
      markActiveFindMatch(marks, active);
      // The marks themselves are no news.
      observer?.takeRecords();
      return marks.length;
    },
    async step(direction) {
      if (marks.length === 0) return undefined;
      const { top } = container.getBoundingClientRect();
      const shown = Math.max(
        marks.findIndex((mark) => mark.getBoundingClientRect().bottom >= top),
        0,
      );
      const next = active < 0 ? shown : active + (direction === "next" ? 1 : -1);
      active = (next + marks.length) % marks.length;
      setActiveFindMatch(marks, active);
      return active;
    },
    clear() {
      clearFindMatches(container);
      marks = [];
      sought = [];
      observer?.takeRecords();
    },
    watch(changed) {
      let timer: number | undefined;
      observer = new MutationObserver(() => {
        clearTimeout(timer);
        timer = window.setTimeout(changed, QUIET_MS);
      });
      observer.observe(container, { childList: true, characterData: true, subtree: true });
      return () => {
        clearTimeout(timer);
        observer?.disconnect();
      };
    },
  };
}
