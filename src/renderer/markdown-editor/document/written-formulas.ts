import { Extension, InputRule } from "@tiptap/core";
import { Fragment, Slice, type Node, type Schema } from "@tiptap/pm/model";
import { formulasIn } from "@riziro/shared/formulas";
import type { VerbatimKind } from "./schema";

const formulaMark = (schema: Schema) => schema.mark("verbatim", { kind: "formula" satisfies VerbatimKind });

/** A formula is one as soon as its last sign has been typed. */
export const typedFormula = Extension.create({
  name: "typedFormula",
  addInputRules: () => [
    new InputRule({
      find(text) {
        const formula = formulasIn(text).at(-1);
        return formula?.end === text.length ? { index: formula.start, text: text.slice(formula.start) } : null;
      },
      handler({ state, range }) {
        const { tr, schema } = state;
        if (tr.doc.resolve(range.from).parent.type.spec.code) return null;
        tr.addMark(range.from, range.to, formulaMark(schema)).removeStoredMark(schema.marks.verbatim!);
      },
    }),
  ],
});

/** What is pasted may hold formulas, too. */
export const withFormulas = ({ content, openStart, openEnd }: Slice): Slice =>
  new Slice(inFragment(content), openStart, openEnd);

const inFragment = (content: Fragment) => Fragment.from(content.content.flatMap(inNode));

function inNode(node: Node): Node[] {
  if (node.type.spec.code) return [node];
  if (!node.isText) return [node.copy(inFragment(node.content))];
  const formulas = node.marks.some(({ type }) => type.spec.code || type.name === "verbatim")
    ? []
    : formulasIn(node.text!);
  const nodes: Node[] = [];
  let last = 0;
  for (const { start, end } of formulas) {
    if (start > last) nodes.push(node.cut(last, start));
    nodes.push(node.cut(start, end).mark(formulaMark(node.type.schema).addToSet(node.marks)));
    last = end;
  }
  return last < node.text!.length ? [...nodes, node.cut(last)] : nodes;
}
