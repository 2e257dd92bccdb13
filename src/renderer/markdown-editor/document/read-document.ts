import type { Node, Schema } from "@tiptap/pm/model";
import type { Nodes } from "mdast";
import type { Letters } from "./letters";
import { parseMarkdown } from "./parser";
import { createReader } from "./read-blocks";
import type { VerbatimKind } from "./schema";
import { sources } from "./source";

export interface ReadSlice {
  blocks: Node[];
  /** Where in the text the rest begins. */
  end: number;
}

/** A blank line below the first one makes that a rule. */
const propertiesPattern = /^\uFEFF?---[ \t]*\n(?![ \t]*\n)(?:[^]*?\n)?(?:---|\.\.\.)[ \t]*(?=\n|$)/;

/** The parser's work grows faster than its text, so it gets a piece at a time. */
const pieceLength = 6_000;
/** A paragraph or list that is even longer becomes several, one right below the other. */
const longestBlock = 24_000;
const mayBeSplit: ReadonlySet<string> = new Set(["paragraph", "list", "table", "blockquote"]);

/** The lines that say where `[text][name]` leads. They hold for every block of a text. */
export const definitionsIn = (text: string) =>
  // With their blanks they would belong to a list above them.
  (text.match(/^ {0,3}\[[^\]\n]+\]:.*$/gm) ?? []).map((line) => line.trimStart()).join("\n\n");

export function readDocument(text: string, schema: Schema): ReadSlice {
  const slices = [...readInSlices(text, schema)];
  return { blocks: slices.flatMap(({ blocks }) => blocks), end: slices.at(-1)?.end ?? 0 };
}

/** Reads a text from its beginning, so many blocks at a time as can be read at once. */
export function* readInSlices(text: string, schema: Schema): Generator<ReadSlice> {
  const definitions = definitionsIn(text);
  let end = 0;
  let above = "";
  const properties = propertiesPattern.exec(text)?.[0];
  if (properties) {
    const block = schema.node(
      "verbatimBlock",
      { kind: "properties" satisfies VerbatimKind },
      schema.text(properties.replace(/^\uFEFF/, "")),
    );
    sources.set(block, { text: properties });
    end = properties.length;
    above = block.type.name;
    yield { blocks: [block], end };
  }
  for (let length = pieceLength; ;) {
    const start = skipBlankLines(text, end);
    const lineEnd = text.indexOf("\n", start + length);
    const piece = text.slice(start, lineEnd < 0 ? undefined : lineEnd);
    const { source, all, whole } = parsePiece(piece, definitions, lineEnd < 0);
    const [first, last] = [whole[0], whole.at(-1)];
    if (!first || !last) {
      if (lineEnd < 0) return;
      length *= 2;
      continue;
    }
    const blocks = createReader(source, schema, all).document(whole, { type: above, gap: text.slice(end, start) });
    end = start + last.position!.end.offset!;
    above = blocks.at(-1)!.type.name;
    length = pieceLength;
    yield { blocks, end };
  }
}

function skipBlankLines(text: string, from: number): number {
  const blankLines = /\uFEFF?(?:[ \t]*\n)*/y;
  blankLines.lastIndex = from;
  return from + blankLines.exec(text)![0].length;
}

/** `whole` are the blocks that nothing behind the piece can change. */
function parsePiece(piece: string, definitions: string, isLast: boolean) {
  const parse = (own: string, others = definitions) => {
    const source = others && own.includes("[") ? `${own}\n\n${others}` : own;
    const all = parseMarkdown(source).children;
    return { source, all, whole: all.filter((node) => startOf(node) < own.length) };
  };
  const parsed = parse(piece);
  const last = parsed.whole.at(-1);
  if (!last) return parsed;
  // Code without an end has taken the definitions for its own: it is read alone, after those above it.
  if (last.position!.end.offset! > piece.length) {
    if (parsed.whole.length > 1) return parse(piece.slice(0, startOf(last)));
    if (isLast) return parse(piece, "");
  }
  if (isLast) return parsed;
  if (parsed.whole.length > 1 || piece.length < longestBlock || !mayBeSplit.has(last.type)) parsed.whole.pop();
  else if (last.type === "list" && last.children.length > 1) {
    last.children.pop();
    last.position!.end = last.children.at(-1)!.position!.end;
  }
  return parsed;
}

const startOf = (node: Nodes) => node.position!.start.offset!;

/** Reads one block that stands alone, with the definitions of its document. */
export function readBlock(text: string, definitions: string, schema: Schema, letters?: Letters): Node | undefined {
  const blocks = readBlocks(text, definitions, schema, letters);
  return blocks.length === 1 ? blocks[0] : undefined;
}

/** None where the last of them does not end with the text. */
export function readBlocks(text: string, definitions: string, schema: Schema, letters?: Letters): readonly Node[] {
  const needed = definitions && text.includes("[") ? `${text}\n\n${definitions}` : text;
  const { children } = parseMarkdown(needed);
  const own = children.filter((node) => startOf(node) < text.length || startOf(node) === 0);
  if (own.length === 0 || own.at(-1)!.position!.end.offset! > text.length) return [];
  return createReader(needed, schema, children, letters).document(own, { type: "", gap: "" });
}
