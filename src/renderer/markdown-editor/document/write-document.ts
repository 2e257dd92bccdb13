import type { Node, Schema } from "@tiptap/pm/model";
import { pairUp, textsBefore } from "./pair-up";
import { hasBlankLine, sources, takeSource } from "./source";
import { writeBlock } from "./write-blocks";

/** A block with its text, and with what stands between it and the block before. */
export interface Piece {
  block: Node;
  text: string;
}

/** Writes back what was read: what nobody has changed stands as it did. */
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
      const context = { schema, definitions, writeBlock, textsBefore: (block: Node) => before.get(block) ?? [] };
      for (const [place, block] of blocks.entries()) {
        if (sources.has(block)) continue;
        const partner = last[partners[place]!];
        const { gap, after } = (partner && sources.get(partner)) ?? {};
        const isKept = partner?.type === block.type || (gap !== undefined && hasBlankLine(gap));
        sources.set(block, { ...writeBlock(block, partner, context), ...(isKept && { gap, after }) });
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
const isEmpty = (block: Node) => block.type.name === "paragraph" && block.childCount === 0;

function gapAbove(block: Node, above: Node | undefined): string {
  const { gap, after = "" } = sources.get(block)!;
  if (gap !== undefined && (after === (above?.type.name ?? "") || (above && after && hasBlankLine(gap)))) return gap;
  return above ? "\n\n" : "";
}
