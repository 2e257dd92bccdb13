/** Finds text in a document and marks it, without a change that its scripts could see. */
import type { FindInput } from "@riziro/shared/page-visitor";
import { shadowRootsUnder } from "./elements";

const ALL = "riziro-found";
const CURRENT = "riziro-found-here";
const MOST_MATCHES = 10_000;

let sheet: CSSStyleSheet | undefined;
let matches: Range[] = [];

/** How many there are. */
export function find({ query, matchCase }: FindInput): number {
  endFind();
  const fold = (text: string) => (matchCase ? text : text.toLowerCase());
  const wanted = fold(query);
  const roots = [document.body, ...shadowRootsUnder(document)].filter((root) => root !== null);
  for (const root of roots) matches.push(...matchesIn(root, wanted, fold));
  matches = matches.slice(0, MOST_MATCHES);
  if (matches.length > 0) mark(roots);
  return matches.length;
}

/** Brings one of them into view. */
export function showMatch(index: number): void {
  const match = matches[index];
  if (!match) return void CSS.highlights.delete(CURRENT);
  const highlight = new Highlight(match);
  highlight.priority = 1;
  CSS.highlights.set(CURRENT, highlight);
  match.startContainer.parentElement?.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
}

export function endFind(): void {
  matches = [];
  CSS.highlights.delete(ALL);
  CSS.highlights.delete(CURRENT);
}

/** A word may lie over several nodes of one paragraph, so each block's text is searched as one. */
function matchesIn(root: Node, wanted: string, fold: (text: string) => string): Range[] {
  const found: Range[] = [];
  let block: Element | null = null;
  let parts: { node: Text; start: number }[] = [];
  let text = "";

  function place(offset: number, isEnd: boolean): [Text, number] {
    const part = parts.findLast(({ start }) => (isEnd ? start < offset : start <= offset))!;
    return [part.node, offset - part.start];
  }
  function search(): void {
    const searched = fold(text);
    // Some letters are longer in lower case; then the places would be wrong.
    const usable = searched.length === text.length ? searched : text;
    for (let at = usable.indexOf(wanted); at >= 0; at = usable.indexOf(wanted, at + wanted.length)) {
      const range = document.createRange();
      range.setStart(...place(at, false));
      range.setEnd(...place(at + wanted.length, true));
      found.push(range);
    }
    [parts, text] = [[], ""];
  }

  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT, (node) =>
    node.parentElement?.checkVisibility({ visibilityProperty: true })
      ? NodeFilter.FILTER_ACCEPT
      : NodeFilter.FILTER_SKIP,
  );
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    const itsBlock = blockAround(node);
    if (itsBlock !== block) search();
    block = itsBlock;
    parts.push({ node, start: text.length });
    text += node.data;
  }
  search();
  return found;
}

function blockAround({ parentElement }: Node): Element | null {
  let element = parentElement;
  while (element && getComputedStyle(element).display.startsWith("inline")) element = element.parentElement;
  return element;
}

function mark(roots: readonly Node[]): void {
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.replaceSync(
      `::highlight(${ALL}) { background: #ffe16b; color: #1d1d1d } ::highlight(${CURRENT}) { background: #ff9632; color: #1d1d1d }`,
    );
  }
  for (const root of roots) {
    const styled = root instanceof ShadowRoot ? root : document;
    if (!styled.adoptedStyleSheets.includes(sheet)) styled.adoptedStyleSheets.push(sheet);
  }
  CSS.highlights.set(ALL, new Highlight(...matches));
}
