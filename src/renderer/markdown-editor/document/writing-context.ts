import type { Node, Schema } from "@tiptap/pm/model";
import type { Source } from "./source";

export interface WritingContext {
  schema: Schema;
  definitions: string;
  isInCell?: boolean;
  /** Writes a block as it was, or what has changed in it into the text of the one that it was made of. */
  writeBlock(block: Node, old: Node | undefined, context: WritingContext): Source;
  /** The texts that a changed one was made of: what it begins as, and what it ends as. */
  textsBefore(block: Node): readonly Node[];
}
