import type { Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { formulasIn } from "@riziro/shared/formulas";
import type { VerbatimKind } from "./schema";

/** Formulas that someone has written or pasted are text like any other until somebody reads them. */
export function markFormulas(change: Transaction): Transaction {
  const { schema } = change.doc.type;
  const mark = schema.mark("verbatim", { kind: "formula" satisfies VerbatimKind });
  const isSource = ({ marks }: Node) => marks.some(({ type }) => type.name === "code" || type === mark.type);
  change.doc.descendants((node, at, parent) => {
    if (!node.isText || parent?.type.spec.code || isSource(node)) return;
    for (const { start, end } of formulasIn(node.text!)) change.addMark(at + start, at + end, mark);
  });
  return change;
}
