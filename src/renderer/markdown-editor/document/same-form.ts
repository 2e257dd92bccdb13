import type { Node } from "@tiptap/pm/model";
import type { VerbatimKind } from "./schema";

/**
 * Whether two blocks say the same in the same form. Except in code, nobody sees how many blanks part two words, on which
 * side of a sign they stand, and the ends of lines that have nothing on one side.
 */
export const haveSameForm = (one: Node, other: Node) => one.eq(other) || formOf(one) === formOf(other);

export const haveSameWords = (one: Node, other: Node) => wordsOf(one) === wordsOf(other);
const wordsOf = ({ textContent }: Node) => textContent.replace(/\s+/g, "");

/** Whether nobody sees more of it than room. */
export const isEmptyParagraph = ({ type, textContent }: Node) => type.name === "paragraph" && !textContent.trim();

function formOf(block: Node): string {
  // A paragraph that is nothing but a formula is read as one.
  if (block.attrs.kind === ("formula" satisfies VerbatimKind)) {
    return headOf(block.type.schema.node("paragraph")) + seen(block.textContent.replace(/\n/g, "↵"));
  }
  if (block.type.spec.code) return headOf(block) + block.textContent;
  if (block.isTextblock) return headOf(block) + formOfText(block);
  // Only a document has room for empty lines.
  const shown = block.children.filter((child) => !isEmptyParagraph(child));
  return `${headOf(block)}(${shown.map(formOf).join()})`;
}

function formOfText(block: Node): string {
  let form = "";
  let marksBefore = "";
  for (const node of block.children) {
    if (!node.isText) {
      form += "↵";
      continue;
    }
    const text = node.text!;
    const marks = node.marks
      // An address is a link by itself and a formula a formula, whether or not someone has made it one.
      .filter(({ attrs }) => !attrs.isBare && attrs.kind !== ("formula" satisfies VerbatimKind))
      .map(({ type, attrs }) => `${type.name}${attrs.href ?? ""}`)
      .join();
    form += marks === marksBefore || !text.trim() ? text : `‹${marks}›${text}`;
    if (text.trim()) marksBefore = marks;
  }
  return seen(form);
}

const seen = (form: string) =>
  form
    .replace(/\s+/g, " ")
    .replace(/ *(‹[^›]*›) */g, (whole, mark: string) => (whole === mark ? mark : ` ${mark}`))
    .replace(/ ?↵ ?/g, "↵")
    .replace(/^[ ↵]+|[ ↵]+$/g, "");

/** An item that is read alone does not tell its number. */
const headOf = ({ type, attrs }: Node) => type.name + (type.name === "listItem" ? "" : JSON.stringify(attrs));
