/*
 * Shows matches through the browser's named CSS highlights, so the text nodes of the document stay
 * untouched. The two highlights are shared by the whole page, while each createHighlights call
 * keeps the ranges it has put into them. Showing replaces those ranges, activating picks one of
 * them by index, and clearing takes out only its own.
 */
import "./highlights.css";
import type { Marks, TextPart } from "./marks";

/** Several editors can be open, and the page knows one highlight by each name. */
function highlightNamed(name: string): Highlight {
  const highlight = CSS.highlights.get(name) ?? new Highlight();
  CSS.highlights.set(name, highlight);
  return highlight;
}

const isControl = "[data-riziro-find-ignore], button, input, select, textarea, style, script, .katex-mathml";
export const isWritten = (around: Element): boolean =>
  around.closest("[contenteditable=true]") !== null && !around.closest(isControl);

/** Marks what was found where somebody writes: their text gets no elements that they have not put there. */
export function createHighlights(): Marks {
  let ranges: Range[] = [];
  let active: Range | undefined;

  const elementOf = ({ startContainer }: Range) => startContainer.parentElement;
  function clear(): void {
    const [all, current] = [highlightNamed("found-match"), highlightNamed("found-match-active")];
    // Emptying the shared highlight instead would also wipe the marks of another open editor.
    for (const range of ranges) all.delete(range);
    if (active) current.delete(active);
    [ranges, active] = [[], undefined];
  }
  return {
    clear,
    show(matches: readonly (readonly TextPart[])[]): void {
      clear();
      const all = highlightNamed("found-match");
      ranges = matches.map((parts) => {
        const range = new Range();
        range.setStart(parts[0]!.node, parts[0]!.from);
        range.setEnd(parts.at(-1)!.node, parts.at(-1)!.to);
        all.add(range);
        return range;
      });
    },
    activate(index, isLed): void {
      const current = highlightNamed("found-match-active");
      // The active match stays in the first highlight too; a priority above the default 0 lets
      // this style win.
      current.priority = 1;
      if (active) current.delete(active);
      // An index outside the list, such as -1, gives undefined and leaves no match active.
      active = ranges[index];
      if (active) current.add(active);
      if (active && isLed) elementOf(active)?.scrollIntoView({ block: "center", inline: "nearest" });
    },
    indexWhere: (isMeant) => ranges.findIndex((range) => isMeant(range)),
  };
}
