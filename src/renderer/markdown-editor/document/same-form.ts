import type { Mark, Node } from "@tiptap/pm/model";

/** Whether two blocks say the same in the same form. Blanks between words and signs are no difference, except in code. */
export const haveSameForm = (one: Node, other: Node) => formOf(one) === formOf(other);

function formOf(block: Node): string {
  if (block.type.spec.code) return headOf(block) + block.textContent;
  if (!block.isTextblock) return `${headOf(block)}(${block.children.map(formOf).join()})`;
  let form = headOf(block);
  let marksBefore = "";
  for (const node of block.children) {
    if (!node.isText) {
      form += "↵";
      continue;
    }
    const text = node.text!.replace(/\s+/g, "");
    const marks = node.marks
      .filter((mark) => !isBareLink(mark, node.text!))
      .map(({ type, attrs }) => `${type.name}${attrs.href ?? ""}`)
      .join();
    if (!text) continue;
    form += marks === marksBefore ? text : `‹${marks}›${text}`;
    marksBefore = marks;
  }
  return form;
}

/** An address is a link by itself, whether or not someone has made it one. */
const isBareLink = ({ attrs }: Mark, text: string) =>
  ["", "http://", "mailto:"].some((start) => attrs.href === start + text);

const headOf = ({ type, attrs }: Node) => `${type.name}${JSON.stringify(attrs)}`;
