import { createTextSearch } from "@riziro/shared/conversations";
import "./revealed.css";

const MARKED_MS = 2_500;

/** Where the words stand in what is drawn. */
export function matchesIn(row: Element, query: string): Range[] {
  const found = createTextSearch(query)(row.textContent);
  if (!found) return [];
  const pattern = new RegExp(found, "gi");
  const texts = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  const matches: Range[] = [];
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    for (const { index, 0: words } of text.textContent!.matchAll(pattern)) {
      const range = new Range();
      range.setStart(text, index);
      range.setEnd(text, index + words.length);
      matches.push(range);
    }
  }
  return matches;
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
