import type { Node, Schema } from "@tiptap/pm/model";
import type { Source } from "./source";

export interface WritingContext {
  schema: Schema;
  definitions: string;
  isInCell?: boolean;
  /** The signs of the lists right above and below: items of another one with the same sign would be read as theirs. */
  signs: readonly string[];
  /** The text that the block has means something else where it stands now. */
  isMisread: boolean;
  /** What stands above in the document, where it could take the first lines below it for its own. */
  above?: string | undefined;
  /** Writes a block as it was, or what has changed in it into the text of the one that it was made of. */
  writeBlock(block: Node, old: Node | undefined, context: WritingContext): Source;
  /** The texts that a changed one was made of: what it begins as, and what it ends as. */
  textsBefore(block: Node): readonly Node[];
}

/** A way to write a block. Whoever offers several begins with the one that changes least. */
export interface Writing extends Source {
  /** It need not be read again to know that it is right, or it means what it says. */
  isSure?: boolean;
  /** The first and the last of the blocks in it that do not stand as they did. */
  changed?: readonly [first: number, last: number] | undefined;
}
