import type { TextPlace } from "@riziro/shared/text-search";

/** A paragraph, a cell or another block: what a person reads as one text, over however many nodes it lies. */
export interface DrawnBlock {
  readonly text: string;
  readonly nodes: readonly { readonly node: Text; readonly start: number }[];
}

/** In the order of the page. `isRead` says of the element around a text whether that is content. */
export function drawnBlocks(root: Node, isRead: (around: Element) => boolean): DrawnBlock[] {
  const blocks: DrawnBlock[] = [];
  const around = new Map<Element, ReturnType<typeof surroundingsOf>>();
  function surroundingsOf(element: Element): { isRead: boolean; block: Element; hasLines: boolean } {
    let place = around.get(element);
    if (!place) {
      const { display, whiteSpace } = getComputedStyle(element);
      const outer = FLOWS_ALONG.test(display) ? element.parentElement : null;
      const block = outer ? surroundingsOf(outer).block : element;
      place = { isRead: isRead(element), block, hasLines: KEEPS_LINES.test(whiteSpace) };
      around.set(element, place);
    }
    return place;
  }
  let block: Element | undefined;
  let nodes: { node: Text; start: number }[] = [];
  let text = "";
  function end(): void {
    if (text.trim()) blocks.push({ text, nodes });
    [nodes, text] = [[], ""];
  }
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) =>
    node instanceof Text || node instanceof HTMLBRElement ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP,
  );
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!(node instanceof Text)) {
      text += "\n";
      continue;
    }
    const element = node.parentElement;
    if (!element || !node.data) continue;
    const place = surroundingsOf(element);
    if (!place.isRead) continue;
    if (place.block !== block) end();
    block = place.block;
    nodes.push({ node, start: text.length });
    text += place.hasLines ? node.data : node.data.replaceAll("\n", " ");
  }
  end();
  return blocks;
}

/** For who looks for words that may stand apart: no text goes on over the empty line behind a block. */
export function joinBlocks(blocks: readonly DrawnBlock[]): DrawnBlock {
  let text = "";
  const nodes = blocks.flatMap((block) => {
    const before = text.length;
    text += `${block.text}\n\n`;
    return block.nodes.map(({ node, start }) => ({ node, start: before + start }));
  });
  return { text, nodes };
}

/** What has no way to be drawn of its own is inline, too. */
const FLOWS_ALONG = /^(inline|ruby|contents|$)/;

/** Elsewhere a line of the source ends like a word, and only the page says where one of the text does. */
const KEEPS_LINES = /^(?:pre|break)/;

/** The part of each node that a place of the block covers. */
export function partsAt({ nodes }: DrawnBlock, [from, to]: TextPlace): { node: Text; from: number; to: number }[] {
  const parts = [];
  for (const { node, start } of nodes) {
    if (start >= to) break;
    const part = { node, from: Math.max(from - start, 0), to: Math.min(to - start, node.length) };
    if (part.from < part.to) parts.push(part);
  }
  return parts;
}

export function rangeAt(block: DrawnBlock, place: TextPlace): Range {
  const parts = partsAt(block, place);
  const range = new Range();
  range.setStart(parts[0]!.node, parts[0]!.from);
  range.setEnd(parts.at(-1)!.node, parts.at(-1)!.to);
  return range;
}
