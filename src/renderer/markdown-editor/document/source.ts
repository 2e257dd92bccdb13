import type { Node } from "@tiptap/pm/model";

/**
 * How a block stands in its text, without what its lines begin with because of the blocks around it. A node that nobody
 * has changed stays the same object, so whoever has a source here is written exactly as it was read.
 */
export interface Source {
  text: string;
  /** Where the blocks within it stand in that text: the beginning and the end of each. */
  places?: readonly number[] | undefined;
  /** In a table, bars and ends of lines are written in another way. */
  isInCell?: boolean | undefined;
  /** What stands between a block of the document and the one before it, or the beginning of the text. */
  gap?: string | undefined;
  /** The type of that block, empty at the beginning: between others the gap could mean something else. */
  after?: string | undefined;
}

export const sources = new WeakMap<Node, Source>();

/** Writes `block` from now on as `equal`, which says the same. */
export function takeSource(equal: Node, block: Node): void {
  const source = sources.get(equal);
  if (source) sources.set(block, source);
  for (const [place, child] of equal.children.entries()) {
    if (!child.isInline && child !== block.child(place)) takeSource(child, block.child(place));
  }
}

/** Across a blank line, two blocks are two whatever they are. */
export const hasBlankLine = (gap: string) => /\n[^\n]*\n/.test(gap);
