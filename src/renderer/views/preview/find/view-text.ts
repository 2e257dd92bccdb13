import { createFinder, type FindOptions, type TextPlace } from "@riziro/shared/text-search";
import { toast } from "../../../lib/toast";
import type { PreviewFinder } from "../preview-view";
import { findExpression } from "./expression-search";

/** A place in one of the parts of a view's text. */
export interface PlaceInView {
  readonly part: number;
  readonly from: number;
  readonly to: number;
}

/** What a view shows, as text. It may draw only a part of that. */
export interface ViewText {
  /** Pages, cells or paragraphs: nothing is found over the end of one. Undefined while the view still reads its file. */
  read(): Iterable<string> | AsyncIterable<string> | undefined;
  /** Marks these places, and no others. The reader is led to the active one only when they have asked for it. */
  mark(places: readonly PlaceInView[], active: number, isLed: boolean): void;
  /** The first of the places that the reader has not gone past. */
  nearest(places: readonly PlaceInView[]): number;
  /** All of it, as it is pasted elsewhere. A view that draws everything leaves that to the browser. */
  whole?(): string | Promise<string>;
  /** For a view that has a selection of its own, and copies it. */
  selectAll?(): void;
  /** Calls back when the text has become another one. Returns the end of it. */
  watch?(changed: () => void): () => void;
}

/** So long a search goes on before the window has its turn. */
const TURN_MS = 12;

/** Searches a view through its text: what is equal, how it is counted and where it goes on is the same for all. */
export function finderIn(view: ViewText): PreviewFinder {
  let places: readonly PlaceInView[] = [];
  let active = -1;
  let sought: { query: string; options: FindOptions } | undefined;
  let current = new AbortController();
  /** What was found before belongs to a text that is just being read anew. */
  let isSearching = false;

  async function search(query: string, options: FindOptions, signal: AbortSignal): Promise<typeof places | undefined> {
    const findIn = createFinder(query, options);
    if (!findIn) return [];
    const parts = view.read();
    if (!parts) return undefined;
    const found: PlaceInView[] = [];
    const add = (its: readonly TextPlace[], part: number) => {
      for (const [from, to] of its) found.push({ part, from, to });
    };
    const forExpression: string[] = [];
    let part = 0;
    let turn = performance.now();
    for await (const text of parts) {
      if (signal.aborted) return undefined;
      if (options.regex) forExpression.push(text);
      else add(findIn(text), part);
      part += 1;
      if (performance.now() - turn < TURN_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      turn = performance.now();
    }
    if (options.regex) (await findExpression({ query, options, texts: forExpression }, signal))?.forEach(add);
    return signal.aborted ? undefined : found;
  }

  return {
    async find(query, options) {
      const isSame = sought?.query === query && sought.options === options;
      sought = { query, options };
      current.abort();
      current = new AbortController();
      isSearching = true;
      const found = await search(query, options, current.signal);
      if (!found) return undefined;
      isSearching = false;
      places = found;
      // Where only the text has changed, the reader is still at the same place.
      active = isSame ? Math.min(active, places.length - 1) : -1;
      view.mark(places, active, false);
      return places.length;
    },
    async step(direction) {
      if (isSearching || places.length === 0) return undefined;
      const next = active < 0 ? view.nearest(places) : active + (direction === "next" ? 1 : -1);
      active = (next + places.length) % places.length;
      view.mark(places, active, true);
      return active;
    },
    clear() {
      sought = undefined;
      current.abort();
      places = [];
      active = -1;
      view.mark(places, active, false);
    },
    ...(view.whole && { whole: () => view.whole!() }),
    ...(view.selectAll && { selectAll: () => view.selectAll!() }),
    ...(view.watch && { watch: (changed) => view.watch!(changed) }),
  };
}

/** While a view has no text yet, nobody can say what it holds. */
export const unreadFinder: PreviewFinder = {
  find: () => Promise.resolve(undefined),
  step: () => Promise.resolve(undefined),
  clear() {},
  // Whoever goes on to copy would paste what they have copied before.
  selectAll: () => void toast.info("文件还没有读完，请稍后再全选", { id: "unread-file" }),
};

/** For a text without an end to its parts: pieces of whole lines, so that none takes long. Programs write endless ones. */
export function* piecesOf(text: string): Generator<string> {
  for (let start = 0; start < text.length;) {
    const rest = text.slice(start, start + LONGEST_PIECE + LONGEST_LINE);
    const isLast = start + rest.length === text.length;
    const end = rest.indexOf("\n", LONGEST_PIECE) + 1 || (!isLast && rest.search(LAST_WORD) + 1);
    const piece = rest.slice(0, end || undefined);
    yield piece;
    start += piece.length;
  }
}
/** An endless line is cut where hardly anything is looked for. */
const LAST_WORD = /[\s,;，。；][^\s,;，。；]*$/;
const LONGEST_PIECE = 30_000;
const LONGEST_LINE = 100_000;
