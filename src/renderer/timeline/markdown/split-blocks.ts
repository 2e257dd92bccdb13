import { cellsOf } from "./table-cells";

/** A piece of a message that is drawn by itself, so that a growing text redraws only its last piece. */
export type TextBlock = BlockContent & {
  /** The line of the text where it begins, counted from 0. */
  line: number;
};

type BlockContent =
  /** `continues`: it is the next part of a long list or paragraph, and no gap sets it apart. */
  | { kind: "markdown"; source: string; continues: boolean }
  /** `head` is the first row with the rule below it; the other rows come in groups. */
  | { kind: "table"; head: string; rows: string[] }
  | { kind: "code"; language: string; code: string; isClosed: boolean }
  | { kind: "plain"; text: string };

interface SplitText {
  blocks: TextBlock[];
  /** The lines that say where `[text][name]` leads. They hold for every block. */
  definitions: string;
}

const fencePattern = /^( *)(`{3,}(?=[^`]*$)|~{3,}) *([^\s`]*)/;
const itemPattern = /^([-*+]|\d{1,9}[.)])(?:\s|$)/;
/** The markers of list items, where a fence follows them on the same line. */
const fencedItemPattern = /^ *(?:(?:[-*+]|\d{1,9}[.)]) +)+(?=```|~~~)/;
const definitionPattern = /^\[[^\]^]{1,200}\]: +<?https?:\/\/\S+(?: +["'(].*)?$/;
const footnotePattern = /^(\[\^[^\]\s]{1,40}\]):/;
const ruleCellPattern = /^\s*:?-+:?\s*$/;

/** A block that has grown so long is cut at the next chance. */
const longBlock = 2_000;
const rowsInGroup = 16;
/** Longer code leaves the list in which it stands: the parser would read all of it again for each new word. */
const mostNestedLines = 60;
const mostBlocks = 20_000;
const mostCommentLines = 200;

/** The beginning of a text whose blocks no later word can change. */
interface Settled {
  length: number;
  lineCount: number;
  blocks: readonly TextBlock[];
  definitions: readonly string[];
}

const nothingSettled: Settled = { length: 0, lineCount: 0, blocks: [], definitions: [] };

/**
 * Cuts a text where its pieces mean the same apart as together: around code and tables, and at blank lines. Of a text
 * that grows only the end is read again, and the blocks before it stay the same objects.
 */
export function createBlockSplitter(isFile = false): (text: string) => SplitText {
  let settled = nothingSettled;
  let settledText = "";
  return (written) => {
    const text = written.replace(/\r\n?/g, "\n");
    const result = splitRest(text, text.startsWith(settledText) ? settled : nothingSettled, isFile);
    settled = result.settled;
    settledText = text.slice(0, settled.length);
    return { blocks: result.blocks, definitions: result.definitions.join("\n") };
  };
}

function splitRest(text: string, before: Settled, isFile: boolean) {
  const lines = text.slice(before.length).split("\n");
  const blocks = [...before.blocks];
  const definitions = [...before.definitions];
  let references: ReadonlySet<string> | undefined;
  let open = emptyBlock(false);
  let index = 0;
  const lineOf = (place: number) => before.lineCount + place;
  let lastStart = { line: 0, blocks: blocks.length, definitions: definitions.length };

  /** A block begins anew at this line. The next one may still make a table of it, so both must be whole. */
  function closeBefore(line: number) {
    close();
    if (line < lines.length - 2) lastStart = { line, blocks: blocks.length, definitions: definitions.length };
  }
  function close(continues = false) {
    const { source, line, continues: isNextPart } = open;
    if (source) blocks.push({ kind: "markdown", source, continues: isNextPart, line });
    open = emptyBlock(continues);
  }
  function add(line: string) {
    if (!open.source) open.line = lineOf(index);
    open.source += open.source ? "\n".repeat(open.blankLines + 1) + line : line;
    open.blankLines = 0;
  }

  for (; index < lines.length; index++) {
    const line = lines[index]!;
    if (blocks.length >= mostBlocks) {
      close();
      blocks.push({ kind: "plain", text: lines.slice(index).join("\n"), line: lineOf(index) });
      break;
    }
    if (line.trim() === "") {
      open.blankLines++;
      continue;
    }
    const comment = isFile ? endOfComment(lines, index) : undefined;
    if (comment !== undefined) {
      // Nobody sees it, so it parts what is around it as a blank line does.
      open.blankLines += comment - index + 1;
      index = comment;
      continue;
    }
    const fence = readFence(line, lines, index, open.lastMarker !== undefined);
    if (fence) {
      if (fence.block) {
        // Whether indented code belongs to a list may change as it grows.
        if (line.startsWith(" ")) close();
        else closeBefore(index);
        blocks.push({ ...fence.block, line: lineOf(index) });
      } else lines.slice(index, fence.end + 1).forEach(add);
      index = fence.end;
      continue;
    }
    if (open.isInFormula) {
      add(line);
      open.isInFormula = !/\$\$|\\\]/.test(line);
      continue;
    }
    const table = readTable(lines, index);
    if (table) {
      closeBefore(index);
      blocks.push({ ...table.block, line: lineOf(index) });
      index = table.end;
      continue;
    }
    if (definitionPattern.test(line) && (isFile || (references ??= referencesIn(text)).has(labelOf(line)))) {
      definitions.push(line);
      continue;
    }

    const marker = itemPattern.exec(line)?.[1];
    if (!/^\s/.test(line)) {
      const isNextItem = marker !== undefined && open.lastMarker !== undefined;
      // Where every item is "1." the parser counts, and would begin anew.
      const isCounted = isNextItem && marker === open.lastMarker && /\d/.test(marker);
      if (open.blankLines > 0 && !isNextItem) closeBefore(index);
      else if (open.source.length > longBlock && !isCounted && (isNextItem || !open.lastMarker)) close(true);
    }
    open.lastMarker = marker ?? open.lastMarker;
    open.isInFormula = /^\s*(?:\$\$(?!.*\$\$)|\\\[\s*$)/.test(line);
    const markers = fencedItemPattern.exec(line)?.[0];
    const itemFence = markers && readFence(line.replace(markers, " ".repeat(markers.length)), lines, index, true);
    if (itemFence) {
      if (itemFence.block) {
        add(markers.trimEnd());
        close();
        blocks.push({ ...itemFence.block, line: lineOf(index) });
      } else lines.slice(index, itemFence.end + 1).forEach(add);
      index = itemFence.end;
      continue;
    }
    // A footnote stays where it was written.
    add(line.replace(footnotePattern, "$1"));
  }
  close();
  const settled: Settled = {
    length: lines.slice(0, lastStart.line).reduce((length, line) => length + line.length + 1, before.length),
    lineCount: lineOf(lastStart.line),
    blocks: blocks.slice(0, lastStart.blocks),
    definitions: definitions.slice(0, lastStart.definitions),
  };
  return { blocks, definitions, settled };
}

function emptyBlock(continues: boolean) {
  return {
    source: "",
    line: 0,
    continues,
    blankLines: 0,
    isInFormula: false,
    lastMarker: undefined as string | undefined,
  };
}

const labelOf = (definition: string) => definition.slice(1, definition.indexOf("]:")).toLowerCase();
/** What stands in brackets and may be a link. */
const referencesIn = (text: string) =>
  new Set([...text.matchAll(/\[([^[\]\n]{1,200})\](?!:)/g)].map(([, label]) => label!.toLowerCase()));

/** Of one that stands by itself, the line where it ends. */
function endOfComment(lines: readonly string[], start: number): number | undefined {
  if (!/^ {0,3}<!--/.test(lines[start]!)) return undefined;
  const length = lines.slice(start, start + mostCommentLines).findIndex((line) => line.includes("-->"));
  return length >= 0 && /-->\s*$/.test(lines[start + length]!) ? start + length : undefined;
}

/** `end` is the line that closes the fence. Without `block` the code stays in its list. */
function readFence(opening: string, lines: readonly string[], start: number, isInList: boolean) {
  const [, indent, marker, language] = fencePattern.exec(opening) ?? [];
  if (indent === undefined || !marker || (indent.length > 3 && !isInList)) return undefined;
  const closing = new RegExp(`^ {0,${indent.length + 3}}${marker[0]}{${marker.length},}\\s*$`);
  let end = start + 1;
  while (end < lines.length && !closing.test(lines[end]!)) end++;
  const inside = lines.slice(start + 1, end);
  const isIndented = (line: string) => line.startsWith(indent) || line.trim() === "";
  if (isInList && indent && inside.length <= mostNestedLines && inside.every(isIndented)) return { end };
  const code = inside.map((line) => (isIndented(line) ? line.slice(indent.length) : line)).join("\n");
  return { end, block: { kind: "code", language: language ?? "", code, isClosed: end < lines.length } as const };
}

/** `end` is its last row. A table inside a list or quotation is the parser's. */
function readTable(lines: readonly string[], start: number) {
  const [written = "", rule = ""] = lines.slice(start, start + 2);
  if (!written.includes("|") || !rule.includes("|") || !rule.includes("-")) return undefined;
  if ([written, rule].some((line) => /^(?:\s|>|#+ )/.test(line) || itemPattern.test(line))) return undefined;
  const cells = cellsOf(rule);
  if (!cells.every((cell) => ruleCellPattern.test(cell))) return undefined;
  if (cells.length !== cellsOf(written, cells.length).length) return undefined;
  let after = start + 2;
  while (lines[after]?.includes("|") && !/^\s*(?:>|#+ |[-*+] |\d+[.)] |```|~~~|<)/.test(lines[after]!)) after++;
  const rows: string[] = [];
  for (let row = start + 2; row < after; row += rowsInGroup) {
    rows.push(lines.slice(row, Math.min(after, row + rowsInGroup)).join("\n"));
  }
  return { end: after - 1, block: { kind: "table", head: `${written}\n${rule}`, rows } as const };
}
