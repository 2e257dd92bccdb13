import type { Node } from "@tiptap/pm/model";
import { readInPlace } from "./read-in-place";
import { haveSameForm, haveSameWords } from "./same-form";
import type { Source } from "./source";
import type { Writing, WritingContext } from "./writing-context";

/**
 * The first way to write a block that is read as what the block shows. Where Markdown cannot say that, it is at least the
 * first that keeps all words.
 */
export function chooseWriting(block: Node, context: WritingContext, writings: () => Iterable<Writing>): Source {
  let nearest: Writing | undefined;
  let hasWords = false;
  for (const { isSure, changed, ...writing } of writings()) {
    if (isSure) return writing;
    const part = changed && writing.places ? partAround(changed, block, writing) : { text: writing.text, block };
    const read = readInPlace(
      part.text,
      part.block,
      writing.text.startsWith(part.text) ? context : { ...context, above: undefined },
    );
    if (read && haveSameForm(read, part.block)) return writing;
    const keepsWords = read !== undefined && haveSameWords(read, part.block);
    if (nearest && (hasWords || !keepsWords)) continue;
    nearest = writing;
    hasWords = keepsWords;
  }
  return nearest!;
}

/** Of a long list only the items around a change are read again. */
function partAround([first, last]: readonly [number, number], block: Node, { text, places }: Source) {
  if (!block.type.name.endsWith("List")) return { text, block };
  const [from, to] = [Math.max(0, first - 1), Math.min(block.childCount, last + 2)];
  const start = from > 0 ? text.lastIndexOf("\n", places![2 * from]) + 1 : 0;
  const part = text.slice(start, places![2 * to - 1]);
  const { start: number } = block.attrs;
  const attrs = from > 0 && number !== undefined ? { ...block.attrs, start: parseInt(part.trim(), 10) } : block.attrs;
  return { text: part, block: block.type.create(attrs, block.children.slice(from, to)) };
}
