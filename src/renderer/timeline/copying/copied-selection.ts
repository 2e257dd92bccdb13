/** What a reader selects in messages is copied with its form, and without the page's colours and controls. */
import { writtenFormula } from "@riziro/shared/formulas";
import { fillClipboard } from "./formatted-copy";

const kept = new Set(
  "P H1 H2 H3 H4 H5 H6 UL OL LI PRE CODE BLOCKQUOTE TABLE THEAD TBODY TR TH TD A STRONG EM DEL SUP SUB BR HR".split(
    " ",
  ),
);
const leftOut =
  "button, svg, style, script, img, input, textarea, [aria-hidden=true], [role=toolbar], .select-none, [data-verbatim]:has(+ [data-drawn]:not(:empty))";
/** Parts of these mean nothing by themselves. */
const wholes = new Set("UL OL PRE TABLE THEAD TBODY TR".split(" "));
const attributes: Partial<Record<string, readonly string[]>> = {
  A: ["href"],
  OL: ["start"],
  LI: ["value"],
  TD: ["colspan", "rowspan"],
  TH: ["colspan", "rowspan"],
};

/** Of the browser or of React. */
type Copying = Pick<ClipboardEvent, "target" | "defaultPrevented" | "preventDefault"> & {
  readonly clipboardData: DataTransfer | null;
};

export function copySelection(event: Copying): void {
  const selection = getSelection();
  const isInField = (event.target as Element).closest?.("input, textarea, [contenteditable=true]");
  if (!selection || selection.isCollapsed || isInField || event.defaultPrevented) return;
  event.preventDefault();
  const range = withWholeFormulas(selection.getRangeAt(0));
  const html = plainHtmlOf(range);
  const isBeyondBrowser = range.cloneContents().querySelector("math, :is(td, th) p") !== null;
  fillClipboard(event.clipboardData!, isBeyondBrowser ? linesOf(html) : selection.toString(), html);
}

/** Half of one means nothing, and its source stands at its end. */
function withWholeFormulas(selected: Range): Range {
  const range = selected.cloneRange();
  const formulaAround = (node: Node) =>
    (node instanceof Element ? node : node.parentElement)?.closest(".katex-display, .katex");
  const [first, last] = [formulaAround(range.startContainer), formulaAround(range.endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}

/**
 * The text as it stands on the page. A formula is drawn twice and in many small pieces, and cells may hold paragraphs: there
 * the browser cannot tell.
 */
export function linesOf(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const part of body.querySelectorAll(":is(td, th) :is(p, li, br)")) part.after(" ");
  for (const cell of body.querySelectorAll("td, th")) {
    cell.textContent = (cell.previousElementSibling ? "\t" : "") + cell.textContent.replace(/\s+/g, " ").trim();
  }
  for (const end of body.querySelectorAll("br")) end.replaceWith("\n");
  for (const block of body.querySelectorAll("p, h1, h2, h3, h4, h5, h6, pre, table")) block.append("\n\n");
  for (const line of body.querySelectorAll("li, tr")) line.append("\n");
  return body.textContent.replace(/\n{3,}/g, "\n\n").replace(/^\n+|\s+$/g, "");
}

export function plainHtmlOf(range: Range): string {
  const result = document.createElement("div");
  let content: Node = range.cloneContents();
  for (let around: Node | null = range.commonAncestorContainer; around; around = around.parentNode) {
    if (!wholes.has(around.nodeName)) continue;
    const copy = around.cloneNode(false);
    copy.appendChild(content);
    content = copy;
  }
  const source = document.createElement("div");
  source.appendChild(content);
  for (const formula of source.querySelectorAll("math")) {
    const written = formula.querySelector("annotation")?.textContent;
    const isDisplayed = formula.getAttribute("display") === "block";
    if (written) formula.replaceWith(writtenFormula({ tex: written, isDisplayed }));
  }
  for (const element of source.querySelectorAll(leftOut)) element.remove();
  // Elements that are drawn within a line stay in it.
  for (const box of source.querySelectorAll("span :is(p, div)")) box.replaceWith(...box.childNodes);
  result.append(...plainNodesOf(source));
  return result.innerHTML;
}

function plainNodesOf(parent: Node): Node[] {
  return [...parent.childNodes].flatMap((node): Node[] => {
    if (node instanceof Text) return [new Text(node.data)];
    if (!(node instanceof Element)) return [];
    const inner = plainNodesOf(node);
    if (!kept.has(node.nodeName)) {
      // A line of its own stays one, also without the box around it.
      const isLine = node.nodeName === "DIV" && inner.some((each) => each instanceof Text && each.data.trim() !== "");
      return isLine ? [wrapped("p", inner)] : inner;
    }
    const copy = wrapped(node.nodeName, inner);
    for (const name of attributes[node.nodeName] ?? []) {
      const value = node.getAttribute(name);
      if (value !== null) copy.setAttribute(name, value);
    }
    return [copy];
  });
}

function wrapped(name: string, children: readonly Node[]): HTMLElement {
  const element = document.createElement(name);
  element.append(...children);
  return element;
}
