import type { FileDiffMetadata } from "@pierre/diffs";
import type { CodeViewHandle } from "@pierre/diffs/react";
import { expressionFor, type FindOptions } from "@riziro/shared/text-search";
import type { PreviewFinder } from "../preview-view";
import { writtenDiff } from "./written-diff";

const QUIET_MS = 60;

/** What the comparison tells of its search. */
interface SearchState {
  searching: boolean;
  matchCount: number;
  currentMatchIndex: number | undefined;
}

/**
 * The comparison draws only what is in sight and searches for itself. Its own panel stays hidden, and begins anew with
 * each question: only then does it take other options.
 */
export function createDiffFinder(takeOptions: (options: FindOptions) => void) {
  let view: CodeViewHandle<undefined, undefined> | null = null;
  let state: SearchState | undefined;
  let isFresh = false;
  let shown: (() => void) | undefined;
  let compared: FileDiffMetadata | undefined;

  /** The search tells what it has found so far, and not always that there is more to come. */
  async function settled(): Promise<SearchState | undefined> {
    let seen;
    do {
      seen = state;
      await new Promise((resolve) => setTimeout(resolve, QUIET_MS));
    } while (state !== seen || state?.searching);
    return state;
  }
  const finder: PreviewFinder = {
    async find(query, options) {
      // Both texts are still being compared.
      if (!view) return undefined;
      view.closeSearch();
      if (!query.trim()) return 0;
      // It has an idea of its own of where words end, and none of Chinese.
      takeOptions({ caseSensitive: options.caseSensitive, wholeWord: false, regex: true });
      const field = document.activeElement;
      view.openSearch({ query: expressionFor(query, options), mode: "find", scope: "all" });
      if (field instanceof HTMLElement) field.focus();
      isFresh = true;
      return (await settled())?.matchCount ?? 0;
    },
    async step(direction) {
      // The search has gone to its first match by itself.
      if (!isFresh || state?.currentMatchIndex === undefined) view?.navigateSearch(direction);
      isFresh = false;
      return (await settled())?.currentMatchIndex;
    },
    clear: () => view?.closeSearch(),
    whole: () => (compared ? writtenDiff(compared) : ""),
    watch(changed) {
      shown = changed;
      return () => (shown = undefined);
    },
  };
  return {
    finder,
    attach(next: typeof view): void {
      view = next;
      if (view) shown?.();
    },
    setCompared: (next: typeof compared) => void (compared = next),
    changed(next: SearchState | undefined): void {
      state = next;
    },
  };
}
