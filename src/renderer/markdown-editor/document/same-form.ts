import type { Node } from "@tiptap/pm/model";
import type { VerbatimKind } from "./schema";

/** Whether two blocks say the same in the same form. Blanks between words and signs are no difference, except in code. */
export const haveSameForm = (one: Node, other: Node) => one.eq(other) || formOf(one) === formOf(other);

function formOf(block: Node): string {
  // A paragraph that is nothing but a formula is read as one.
  if (block.attrs.kind === ("formula" satisfies VerbatimKind)) {
    return headOf(block.type.schema.node("paragraph")) + block.textContent.replace(/\n/g, "↵").replace(/\s+/g, "");
  }
  if (block.type.spec.code) return headOf(block) + block.textContent;
  if (!block.isTextblock) return `${headOf(block)}(${block.children.map(formOf).join()})`;
  let form = headOf(block);
  let marksBefore = "";
  for (const node of block.children) {
    if (!node.isText) {
      // A heading is one line, wherever it was broken before.
      if (block.type.name !== "heading") form += "↵";
      continue;
    }
    const text = node.text!.replace(/\s+/g, "");
    const marks = node.marks
      // An address is a link by itself and a formula a formula, whether or not someone has made it one.
      .filter(({ attrs }) => !attrs.isBare && attrs.kind !== ("formula" satisfies VerbatimKind))
      .map(({ type, attrs }) => `${type.name}${attrs.href ?? ""}`)
      .join();
    if (!text) continue;
    form += marks === marksBefore ? text : `‹${marks}›${text}`;
    marksBefore = marks;
  }
  return form;
}

const headOf = ({ type, attrs }: Node) => `${type.name}${JSON.stringify(attrs)}`;
