import type { Node } from "@tiptap/pm/model";
import { Transform } from "@tiptap/pm/transform";
import { formulasIn } from "@riziro/shared/formulas";
import type { VerbatimKind } from "./schema";

/** Formulas that someone has written or pasted are text like any other until somebody reads them. */
export function markFormulas<Change extends Transform>(
  change: Change,
  isMeant = (_start: number, _end: number): boolean => true,
): Change {
  const { schema } = change.doc.type;
  const mark = schema.mark("verbatim", { kind: "formula" satisfies VerbatimKind });
  const isSource = ({ marks }: Node) => marks.some(({ type }) => type.name === "code" || type === mark.type);
  change.doc.descendants((node, at, parent) => {
    if (!node.isText || (parent ?? change.doc).type.spec.code || isSource(node)) return;
    for (const { start, end } of formulasIn(node.text!)) {
      if (isMeant(at + start, at + end)) change.addMark(at + start, at + end, mark);
    }
  });
  return change;
}

/**
 * The block with those formulas marked that a change has begun or ended: until its last sign is there, a formula is text
 * and written as such. `head` and `tail` are what the block was before.
 */
export function withNewFormulas(block: Node, head?: Node, tail?: Node): Node {
  if (!block.isTextblock) return block;
  const { size } = block.content;
  const from = head ? (head.content.findDiffStart(block.content) ?? size) : 0;
  const to = tail ? Math.max(from, tail.content.findDiffEnd(block.content)?.b ?? 0) : size;
  const isChanged = (start: number, end: number) => (from <= start && start < to) || (from < end && end <= to);
  return markFormulas(new Transform(block), isChanged).doc;
}
