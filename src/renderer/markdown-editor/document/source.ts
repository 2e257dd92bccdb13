import type { Node } from "@tiptap/pm/model";

/**
 * How a block stands in its text, without the signs of what is around it. A node that nobody has changed stays the same
 * object, so whoever has a source here is written exactly as it was read.
 */
interface Source {
  text: string;
  /** What stands between it and the block before it, or the beginning of the text. */
  gap?: string | undefined;
  /** The type of that block, empty at the beginning: between others the gap could mean something else. */
  after?: string | undefined;
}

export const sources = new WeakMap<Node, Source>();
