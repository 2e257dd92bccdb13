/** Markdown is read and written with a sign in the place of each chip, so that nothing in a chip counts as formatting. */
import { chipText, draftPieces, type Chip } from "@riziro/shared/quotes";
import { Fragment, type Node, type Schema } from "@tiptap/pm/model";
import { CHIP_SIGN } from "../chip-rules";

export const chipOf = (node: Node) => node.attrs.chip as Chip | undefined;

export const chipNode = (chip: Chip, schema: Schema) =>
  schema.node("mention" in chip ? "mention" : "quoteRef", { chip });

export function readWithChips(text: string, schema: Schema, read: (text: string, schema: Schema) => Node[]): Node[] {
  const pieces = schema.nodes.mention && !text.includes(CHIP_SIGN) ? draftPieces(text) : [];
  const chips = pieces.filter((piece) => typeof piece !== "string");
  if (chips.length === 0) return read(text, schema);

  function fill(node: Node, parent?: Node): Node[] {
    if (!node.isText) return [node.copy(Fragment.fromArray(node.children.flatMap((child) => fill(child, node))))];
    return node.text!.split(CHIP_SIGN).flatMap((words, place) => {
      const rest = words ? [schema.text(words, node.marks)] : [];
      if (place === 0) return rest;
      const chip = chips.shift()!;
      return [parent?.type.spec.code ? schema.text(chipText(chip)) : chipNode(chip, schema).mark(node.marks), ...rest];
    });
  }
  const signed = pieces.map((piece) => (typeof piece === "string" ? piece : CHIP_SIGN)).join("");
  const nodes = read(signed, schema).flatMap((node) => fill(node));
  // A chip stood where there is no text, such as in the address of a link.
  return chips.length > 0 ? read(text, schema) : nodes;
}

/** `written` is the Markdown of `content`. */
export function fillInChips(written: string, content: Fragment): string {
  const chips: Chip[] = [];
  content.descendants((node) => void (chipOf(node) && chips.push(chipOf(node)!)));
  return written.replaceAll(CHIP_SIGN, (sign, place: number) => {
    const chip = chips.shift();
    if (!chip) return sign;
    // A token reaches to the next blank.
    return chipText(chip) + ("mention" in chip && /\S/.test(written[place + 1] ?? "") ? " " : "");
  });
}
