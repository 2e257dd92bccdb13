import { createWordFinder } from "@riziro/shared/text-search";
import { drawnBlocks, joinBlocks, rangeAt } from "../lib/drawn-text";
import "./revealed.css";

const MARKED_MS = 2_500;

/** Where the words stand in what is drawn. */
export function matchesIn(row: Element, query: string): Range[] {
  // A formula says the same once more to who listens.
  const whole = joinBlocks(drawnBlocks(row, (around) => !around.closest("style, script, .katex-mathml")));
  return createWordFinder(query)(whole.text).map((place) => rangeAt(whole, place));
}

/** Draws the eye for a moment, without a change to what React has drawn. */
export function markRevealed(row: Element, matches: readonly Range[]): void {
  const highlight = new Highlight();
  for (const match of matches) highlight.add(match);
  CSS.highlights.set("found", highlight);
  // Whoever looks for the next thing at once goes on there.
  document.querySelector("[data-revealed]")?.removeAttribute("data-revealed");
  row.setAttribute("data-revealed", "");
  setTimeout(() => {
    highlight.clear();
    row.removeAttribute("data-revealed");
  }, MARKED_MS);
}
