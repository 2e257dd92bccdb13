import type { Node } from "@tiptap/pm/model";
import { writings } from "./inline-tree";
import { fitLetters, shownLetters, type Letters } from "./letters";
import { typeIntoLongText, type Before } from "./long-text";
import { writeTree } from "./parser";
import { patches } from "./patch-text";
import { escapeBars } from "./plain-text";
import { readInPlace } from "./read-in-place";
import { isEmptyParagraph } from "./same-form";
import { sources } from "./source";
import { treeOf } from "./write-anew";
import type { Writing, WritingContext } from "./writing-context";
import { withNewFormulas } from "./written-formulas";

/**
 * Ways to write a paragraph, heading or picture. What stands around a change stays as it was written, and new signs are
 * escaped only where they would be read as formatting: paths, prices and names stay as people know them.
 */
export function* writeText(block: Node, context: WritingContext): Generator<Writing> {
  if (isEmptyParagraph(block)) yield { text: "", isSure: true };
  const [head, tail] = context.textsBefore(block).map((old) => lettersOf(old, context));
  const typed = head && head === tail ? typeIntoLongText(block, head) : undefined;
  if (typed) {
    known.set(block, typed);
    yield { text: typed.text, isSure: true };
  }
  const marked = withNewFormulas(block, head?.block, tail?.block);
  const forms = marked === block ? [block] : [marked, block];
  for (const form of head && tail ? forms : []) {
    yield* patches(form, head!, tail!, openingOf(block), context.isInCell === true);
  }
  for (const form of forms) yield* newWritings(form, context);
}

const known = new WeakMap<Node, Before | null>();

function lettersOf(block: Node, context: WritingContext): Before | undefined {
  if (!known.has(block)) known.set(block, findLettersOf(block, context) ?? null);
  return known.get(block) ?? undefined;
}

function findLettersOf(block: Node, context: WritingContext): Before | undefined {
  const source = sources.get(block);
  if (!source || !!source.isInCell !== !!context.isInCell) return undefined;
  const letters: Letters = { shown: "", spans: [], groups: [] };
  const { text } = source;
  if (!readInPlace(text, block, { ...context, above: undefined }, letters)) return undefined;
  const fitted = fitLetters(letters, shownLetters(block), text);
  const whole = fitted?.groups.at(-1);
  return whole && { block, text, letters: fitted!, whole };
}

/** The text as if nobody had written it before, the plainest way first. */
function* newWritings(block: Node, { isInCell }: WritingContext): Generator<Writing> {
  const tree = treeOf(block, isInCell ? "<br>" : undefined);
  const all = [...(block.isTextblock ? writings([tree]) : []), writeTree({ type: "root", children: [tree] })];
  for (const text of all) yield { text: isInCell ? escapeBars(text).trim() : text };
  // Behind a list, an indent makes it a part of that.
  for (const text of all) if (/^[ \t]/.test(text)) yield { text: text.trimStart() };
}

const openingOf = ({ type, attrs }: Node) => (type.name === "heading" ? `${"#".repeat(attrs.level as number)} ` : "");
