/** Finds text in a document and marks it, without a change that its scripts could see. */
import type { FindInput } from "@riziro/shared/page-visitor";
import { createFinder, type TextFinder } from "@riziro/shared/text-search";
import { shadowRootsUnder } from "./elements";
import { isTextField } from "./fields";

const ALL = "riziro-found";
const CURRENT = "riziro-found-here";
const MOST_MATCHES = 10_000;

let sheet: CSSStyleSheet | undefined;
let matches: Range[] = [];
/** No highlight shows inside of a field, so the whole field gets a frame. */
let frame: Animation | undefined;

/** How many there are. */
export function find({ query, ...options }: FindInput): number {
  endFind();
  const findIn = createFinder(query, options);
  if (!findIn) return 0;
  const roots = [document.body, ...shadowRootsUnder(document)].filter((root) => root !== null);
  for (const root of roots) matches.push(...matchesIn(root, findIn));
  matches = matches.slice(0, MOST_MATCHES);
  if (matches.length > 0) mark(roots);
  return matches.length;
}

/** The first that the reader has not gone past. */
export function nearestMatch(): number {
  const index = matches.findIndex((match) => match.getBoundingClientRect().bottom >= 0);
  return Math.max(index, 0);
}

/** Brings one of them into view. */
export function showMatch(index: number): void {
  const match = matches[index];
  frame?.cancel();
  if (!match) return void CSS.highlights.delete(CURRENT);
  const highlight = new Highlight(match);
  highlight.priority = 1;
  CSS.highlights.set(CURRENT, highlight);
  const { startContainer, startOffset } = match;
  const element =
    startContainer instanceof Text ? startContainer.parentElement : startContainer.childNodes[startOffset];
  if (element instanceof Element) {
    element.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
    const looks = { outline: "3px solid #ff9632" };
    if (isTextField(element)) frame = element.animate([looks, looks], { fill: "forwards" });
  }
}

export function endFind(): void {
  matches = [];
  frame?.cancel();
  CSS.highlights.delete(ALL);
  CSS.highlights.delete(CURRENT);
}

/** A word may lie over several nodes of one paragraph, so each block's text is searched as one, and each field's. */
function matchesIn(root: Node, findIn: TextFinder): Range[] {
  const found: Range[] = [];
  let block: Element | null = null;
  let parts: { node: Text; start: number }[] = [];
  let text = "";

  function place(offset: number, isEnd: boolean): [Text, number] {
    const part = parts.findLast(({ start }) => (isEnd ? start < offset : start <= offset))!;
    return [part.node, offset - part.start];
  }
  function search(): void {
    for (const [from, to] of text.trim() ? findIn(text) : []) {
      const range = document.createRange();
      range.setStart(...place(from, false));
      range.setEnd(...place(to, true));
      found.push(range);
    }
    [parts, text] = [[], ""];
  }
  /** What stands in it has no place of its own in the document. */
  function searchField(field: HTMLInputElement | HTMLTextAreaElement): void {
    if (field.type === "password" || field.type === "hidden") return;
    for (const _ of findIn(field.value)) {
      const range = document.createRange();
      range.selectNode(field);
      found.push(range);
    }
  }

  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) => {
    if (node instanceof HTMLBRElement) return NodeFilter.FILTER_ACCEPT;
    const element = node instanceof Element ? node : node.parentElement;
    // The text inside of a field is what it began with.
    const isRead = element !== null && node instanceof Text !== isTextField(element);
    const isSeen = isRead && element.checkVisibility({ visibilityProperty: true });
    return isSeen ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP;
  });
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof HTMLBRElement) {
      text += "\n";
      continue;
    }
    const itsBlock = blockAround(node);
    if (itsBlock !== block || !(node instanceof Text)) search();
    block = itsBlock;
    if (node instanceof Text) {
      parts.push({ node, start: text.length });
      // Where the source breaks a line, or leaves one empty, a reader sees a space.
      text += node.data.replace(/\s/g, " ");
    } else searchField(node as HTMLInputElement | HTMLTextAreaElement);
  }
  search();
  return found;
}

function blockAround({ parentElement }: Node): Element | null {
  let element = parentElement;
  while (element && /^(inline|ruby|contents)/.test(getComputedStyle(element).display)) element = element.parentElement;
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
