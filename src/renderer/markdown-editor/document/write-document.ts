import type { Node, Schema } from "@tiptap/pm/model";
import { listNeighbours } from "./list-neighbours";
import { isOnlyTyped } from "./long-text";
import { pairUp, textsBefore } from "./pair-up";
import { readBlocks } from "./read-document";
import { haveSameForm, isEmptyParagraph } from "./same-form";
import type { VerbatimKind } from "./schema";
import { hasBlankLine, sources, takeSource } from "./source";
import { writeAnew } from "./write-anew";
import { writeBlock } from "./write-blocks";
import type { WritingContext } from "./writing-context";

/** A block with its text, and with what stands between it and the block before. */
export interface Piece {
  block: Node;
  text: string;
}

/**
 * Writes back what was read: what nobody has changed stands as it did. A block that cannot be written keeps its words, and
 * `onFailure` hears of it.
 */
export function createDocumentWriter(schema: Schema, onFailure: (error: unknown) => void = rethrow) {
  /** The blocks as they were last written or read. */
  let last: readonly Node[] = [];
  let definitions = "";
  /** Blocks that have gone. Undoing brings them back as others that are equal. */
  let gone: readonly Node[] = [];

  function writeChanged(
    block: Node,
    partner: Node | undefined,
    above: Node | undefined,
    context: WritingContext,
  ): void {
    const { gap, after } = (partner && sources.get(partner)) ?? {};
    try {
      writeBlock(block, partner, context);
    } catch (error) {
      onFailure(error);
      sources.set(block, { text: writeAsWords(block) });
    }
    const isKept =
      gap !== undefined &&
      (hasBlankLine(gap) ||
        (partner!.type === block.type &&
          (!above || isOnlyTyped(block, partner) || isParted(above, gap, block, definitions))));
    sources.set(block, { ...sources.get(block)!, ...(isKept && { gap, after }) });
  }

  return {
    /** These blocks have just been read. */
    begin(blocks: readonly Node[], known: string): void {
      last = blocks;
      definitions = known;
    },
    /** Blank paragraphs at the end are only room to write in. */
    write(doc: Node): Piece[] {
      const blocks = doc.children.slice(0, doc.children.findLastIndex((block) => !isEmptyParagraph(block)) + 1);
      const standing = new Set(doc.children);
      for (const block of blocks) {
        const same = sources.has(block) ? undefined : gone.findLast((old) => old.eq(block));
        if (same) takeSource(same, block);
      }
      const partners = pairUp(blocks, last);
      const old = last.filter((block) => !standing.has(block));
      const before = textsBefore(
        blocks.filter((block) => !sources.has(block)),
        old,
        (block) => sources.has(block),
      );
      const ground = { schema, definitions, writeBlock, textsBefore: (block: Node) => before.get(block) ?? [] };
      const wasThere = new Set(last);
      let above: Node | undefined;
      for (const [place, block] of blocks.entries()) {
        const { signs, isMisread: isTaken } = listNeighbours(blocks, place, !wasThere.has(block));
        const reach = above && reachOf(above);
        // What is new above may take indented lines for its own.
        const isReached = reach !== undefined && !wasThere.has(above!) && /^[ \t]/.test(sources.get(block)?.text ?? "");
        const isMisread = isTaken || isReached;
        if (!sources.has(block) || isMisread) {
          writeChanged(block, last[partners[place]!], above, { ...ground, signs, isMisread, above: reach });
        }
        if (!isEmptyParagraph(block)) above = block;
      }
      if (last !== doc.children) gone = [...gone, ...old].slice(-mostGone);
      last = doc.children;
      return blocks.map((block, place) => ({
        block,
        text: gapAbove(block, blocks[place - 1]) + sources.get(block)!.text,
      }));
    },
  };
}

const mostGone = 200;
const rethrow = (error: unknown) => {
  throw error;
};

/** The end of a list or note, which takes indented lines below it for its own. */
function reachOf(above: Node): string | undefined {
  const { text, places } = sources.get(above)!;
  if (above.attrs.kind === ("note" satisfies VerbatimKind)) return text;
  if (!above.type.name.endsWith("List")) return undefined;
  return places ? text.slice(text.lastIndexOf("\n", places.at(-2)) + 1) : text;
}

/** Whether two blocks are read as two without a blank line between them. */
function isParted(above: Node, gap: string, block: Node, definitions: string): boolean {
  if (above.attrs.kind === ("properties" satisfies VerbatimKind)) return true;
  const { text, places } = sources.get(block)!;
  const isLong = block.type.name.endsWith("List") && places !== undefined;
  const beginning = isLong ? block.type.create(block.attrs, block.firstChild) : block;
  const written = (reachOf(above) ?? sources.get(above)!.text) + gap + (isLong ? text.slice(0, places[1]) : text);
  const read = readBlocks(written, definitions, block.type.schema);
  return read.length === 2 && haveSameForm(read[1]!, beginning);
}

/** When everything else fails, words are left. */
function writeAsWords(block: Node): string {
  try {
    return writeAnew([block]);
  } catch {
    return block.textBetween(0, block.content.size, "\n\n", "\n");
  }
}

function gapAbove(block: Node, above: Node | undefined): string {
  const { gap, after = "" } = sources.get(block)!;
  if (gap !== undefined && (after === (above?.type.name ?? "") || (above && after && hasBlankLine(gap)))) return gap;
  return above ? "\n\n" : "";
}
