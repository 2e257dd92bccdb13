import type { FileDiffMetadata } from "@pierre/diffs";
import type { CodeViewHandle } from "@pierre/diffs/react";
import { expressionFor, type FindOptions } from "@riziro/shared/text-search";
import type { PreviewFinder } from "../preview-view";
import { findExpression } from "../find/expression-search";
import { lineText, writtenDiff } from "./written-diff";

const QUIET_MS = 60;
/** An expression that takes longer would stop the window for as long. */
const LONGEST_EXPRESSION_MS = 2_000;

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
  let current = new AbortController();

  const tell = () => void (view && compared && shown?.());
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
      current.abort();
      current = new AbortController();
      // Both texts are still being compared.
      if (!view || !compared) return undefined;
      view.closeSearch();
      if (!query.trim()) return 0;
      if (options.regex) {
        // The view searches in the window itself, so it only gets what has come to its end elsewhere.
        const texts = [...compared.deletionLines, ...compared.additionLines].map(lineText);
        if (!(await findExpression({ query, options, texts }, current.signal, LONGEST_EXPRESSION_MS))) return undefined;
      }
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
    clear() {
      current.abort();
      view?.closeSearch();
    },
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
      tell();
    },
    setCompared(next: typeof compared): void {
      compared = next;
      tell();
    },
    changed(next: SearchState | undefined): void {
      state = next;
    },
  };
}
