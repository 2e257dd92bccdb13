import type { Node, Schema } from "@tiptap/pm/model";
import { fenceAround, writeCell, writeTextBlock, type WritingContext } from "./write-text";
import { patchText } from "./patch-text";
import { sources } from "./source";

/** A block with its text, and with what stands between it and the block before. */
export interface Piece {
  block: Node;
  text: string;
}

/**
 * Writes back what was read. Blocks that nobody has changed stand as they did; of a changed one, the rest stays where
 * it can.
 */
export function createDocumentWriter(schema: Schema) {
  /** The blocks as they were last written or read. */
  let last: readonly Node[] = [];
  let definitions = "";
  /** Blocks that have gone. Undoing brings them back as others that are equal. */
  let gone: readonly Node[] = [];

  return {
    /** These blocks have just been read. */
    begin(blocks: readonly Node[], known: string): void {
      last = blocks;
      definitions = known;
    },
    /** Blank paragraphs at the end are only room to write in. */
    write(doc: Node): Piece[] {
      const blocks = doc.children.slice(0, doc.children.findLastIndex((block) => !isEmpty(block)) + 1);
      const pairs = pairUp(blocks, last);
      const standing = new Set(blocks);
      if (last !== doc.children) gone = [...gone, ...last.filter((block) => !standing.has(block))].slice(-mostGone);
      last = doc.children;
      return blocks.map((block, place) => {
        const source = !sources.has(block) && sources.get(gone.findLast((old) => old.eq(block)) ?? block);
        if (source) sources.set(block, source);
        const text = writeBlock(block, pairs[place], { schema, definitions });
        return { block, text: gapAbove(block, blocks[place - 1]) + text };
      });
    },
  };
}

const mostGone = 200;
const isEmpty = (block: Node) => block.type.name === "paragraph" && block.childCount === 0;

/** For every block the one that it was made of: the same, or the only one in its place. */
function pairUp(blocks: readonly Node[], old: readonly Node[]): (Node | undefined)[] {
  let start = 0;
  while (start < blocks.length && start < old.length && blocks[start] === old[start]) start++;
  let end = 0;
  const most = Math.min(blocks.length, old.length) - start;
  while (end < most && blocks[blocks.length - 1 - end] === old[old.length - 1 - end]) end++;
  return blocks.map((block, place) => {
    if (place < start) return block;
    return place >= blocks.length - end ? block : old[place] && place < old.length - end ? old[place] : undefined;
  });
}

/** `gapAboveList` is what parts a list from the text that it belongs to. */
function writeBlocks(
  blocks: readonly Node[],
  old: readonly Node[],
  context: WritingContext,
  gapAboveList = "\n\n",
): string {
  const pairs = pairUp(blocks, old);
  return blocks.reduce((text, block, place) => {
    const written = writeBlock(block, pairs[place], context);
    return text + (place > 0 ? gapAbove(block, blocks[place - 1], gapAboveList) : "") + written;
  }, "");
}

function gapAbove(block: Node, above: Node | undefined, aboveList = "\n\n"): string {
  const { gap, after } = sources.get(block) ?? {};
  if (gap !== undefined && after === (above?.type.name ?? "")) return gap;
  if (!above) return "";
  return block.type.name.endsWith("List") ? aboveList : "\n\n";
}

function writeBlock(block: Node, old: Node | undefined, context: WritingContext): string {
  const known = sources.get(block);
  if (known) return known.text;
  const before = old && sources.get(old);
  const same = old?.type === block.type ? old : undefined;
  const text = (same && patchText(same, block, context)) ?? writeChanged(block, same, context);
  sources.set(block, { ...before, text });
  return text;
}

function writeChanged(block: Node, old: Node | undefined, context: WritingContext): string {
  const before = old && sources.get(old)?.text;
  switch (block.type.name) {
    case "paragraph":
    case "heading":
    case "markdownImage":
    case "markdownVideo":
      return writeTextBlock(block, context);
    case "verbatimBlock":
      return block.textContent;
    case "codeBlock":
      return writeCode(block, old, before);
    case "horizontalRule":
      return "---";
    case "blockquote":
      return writeBlocks(block.children, old?.children ?? [], context).replace(/^(.?)/gm, (first) =>
        first ? `> ${first}` : ">",
      );
    case "table":
      return writeTable(block, before, context);
    default:
      return writeList(block, old, context);
  }
}

function writeCode(block: Node, old: Node | undefined, before: string | undefined): string {
  const code = block.textContent;
  const info = (block.attrs.language as string | null) ?? "";
  const [, opening, fence, closing] = /^((`{3,}|~{3,}).*\n)[^]*?(\n?[ \t]*\2[^\n]*)$/.exec(before ?? "") ?? [];
  if (opening && closing && old?.attrs.language === block.attrs.language && !code.includes(fence!)) {
    return `${opening}${code}\n${closing.replace(/^\n/, "")}`;
  }
  const own = fenceAround(code, 3);
  return `${own}${info}\n${code}\n${own}`;
}

const markerPattern = /^([-*+]|\d+([.)]))([ \t]*)/;

/** New items look like those that stand there already. */
function writeList(list: Node, old: Node | undefined, context: WritingContext): string {
  const pairs = pairUp(list.children, old?.children ?? []);
  const items = new Set([...(old?.children ?? []), ...list.children]);
  const settled = [...items].flatMap((item) => sources.get(item) ?? []);
  const [, bullet = "-", delimiter = ".", blanks = " "] = markerPattern.exec(settled[0]?.text ?? "") ?? [];
  const gap = settled.find((item) => item.gap !== undefined)?.gap ?? "\n";
  const isOrdered = list.type.name === "orderedList";
  const isCounted = settled.length < 2 || /^\d+/.exec(settled[0]!.text)?.[0] !== /^\d+/.exec(settled[1]!.text)?.[0];
  const start = isOrdered ? (list.attrs.start as number) : 0;

  let text = "";
  for (const [place, item] of list.children.entries()) {
    const sign = isOrdered
      ? `${start + (isCounted ? place : 0)}${/[.)]/.test(delimiter) ? delimiter : "."}`
      : /\d/.test(bullet)
        ? "-"
        : bullet;
    const known = sources.get(item);
    const knownSign = known && markerPattern.exec(known.text)?.[1];
    const isSame = known && knownSign?.length === sign.length && (!isOrdered || !!knownSign) === true;
    const written = isSame
      ? sign + known.text.slice(sign.length)
      : writeItem(item, pairs[place], sign + (blanks || " "), context);
    if (!isSame || knownSign !== sign)
      sources.set(item, { gap, ...(pairs[place] && sources.get(pairs[place])), text: written });
    text += place === 0 ? written : (sources.get(item)?.gap ?? gap) + written;
  }
  return text;
}

function writeItem(item: Node, old: Node | undefined, marker: string, context: WritingContext): string {
  const box = item.type.name === "taskItem" ? (item.attrs.checked ? "[x] " : "[ ] ") : "";
  const blocks = isEmpty(item.firstChild!) && item.childCount > 1 ? item.children.slice(1) : item.children;
  const content = writeBlocks(blocks, old?.children ?? [], context, "\n");
  return (marker + box + content.replace(/\n(?=[^\n])/g, `\n${" ".repeat(marker.length)}`)).trimEnd();
}

function writeTable(table: Node, before: string | undefined, context: WritingContext): string {
  const width = Math.max(...table.children.map((row) => row.childCount));
  const line = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, place) => cells[place] ?? "").join(" | ")} |`;
  const rows = table.children.map((row) => {
    const known = sources.get(row)?.text;
    if (known !== undefined) return known;
    const text = line(row.children.map((cell) => writeCell(cell, context)));
    sources.set(row, { text });
    return text;
  });
  const rules: Record<string, string> = { left: ":--", center: ":-:", right: "--:" };
  const wanted = table.firstChild!.children.map((cell) => rules[cell.attrs.align as string] ?? "---");
  const rule = before?.split("\n")[1] ?? "";
  const kept = rule
    .match(/:?-+:?/g)
    ?.map((cell) =>
      cell.replace(/-+/, (dashes) => (/:/.test(cell) ? (cell.length > dashes.length + 1 ? "-" : "--") : "---")),
    );
  return rows.toSpliced(1, 0, kept?.join() === wanted.join() ? rule : line(wanted)).join("\n");
}
