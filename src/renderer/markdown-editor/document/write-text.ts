import type { Node } from "@tiptap/pm/model";
import type { RootContent } from "mdast";
import { inlineTree, mediaTree, writings } from "./inline-tree";
import { fitLetters, shownLetters, type Letters } from "./letters";
import { typeIntoLongText, type Before } from "./long-text";
import { writeTree } from "./parser";
import { patches } from "./patch-text";
import { escapeBars } from "./plain-text";
import { readBlock } from "./read-document";
import { haveSameForm } from "./same-form";
import { sources } from "./source";
import type { WritingContext } from "./writing-context";
import { withNewFormulas } from "./written-formulas";

/**
 * The Markdown of a paragraph, heading or picture. What stands around a change stays as it was written, and new signs are
 * escaped only where they would be read as formatting: paths, prices and names stay as people know them.
 */
export function writeTextBlock(block: Node, context: WritingContext): string {
  const isRight = (text: string) => {
    const read = readText(text, context);
    return read !== undefined && haveSameForm(read, block);
  };
  const [head, tail] = context.textsBefore(block).map((old) => lettersOf(old, context));
  const typed = head && head === tail ? typeIntoLongText(block, head) : undefined;
  if (typed) {
    known.set(block, typed);
    return typed.text;
  }
  /** What Markdown cannot say is at least no reason to change anything else. */
  let nearest: string | undefined;
  const marked = withNewFormulas(block, head?.block, tail?.block);
  const forms = marked === block ? [block] : [marked, block];
  for (const form of head && tail ? forms : []) {
    for (const { text, isSource } of patches(form, head!, tail!, openingOf(block), context.isInCell === true)) {
      if (isSource || isRight(text)) return text;
      nearest ??= text;
    }
  }
  const written = forms.flatMap((form) => newWritings(form, context));
  return written.find(isRight) ?? nearest ?? written.at(-1)!;
}

/** Reads text where it is going to stand. */
function readText(
  text: string,
  { schema, definitions, isInCell }: WritingContext,
  letters?: Letters,
): Node | undefined {
  if (!isInCell) return readBlock(text, definitions, schema, letters);
  const opening = "| ";
  const cell = readBlock(`${opening}${text} |\n| - |`, definitions, schema, letters)?.firstChild?.firstChild;
  if (letters) {
    letters.spans = letters.spans.map((place) => place - opening.length);
    letters.groups = letters.groups.map((group) => ({
      ...group,
      start: group.start - opening.length,
      end: group.end - opening.length,
      innerStart: group.innerStart - opening.length,
      innerEnd: group.innerEnd - opening.length,
    }));
  }
  return cell?.firstChild ?? undefined;
}

const known = new WeakMap<Node, Before | null>();

function lettersOf(block: Node, context: WritingContext): Before | undefined {
  if (!known.has(block)) {
    const source = sources.get(block);
    const letters: Letters = { shown: "", spans: [], groups: [] };
    const text = source?.text ?? "";
    const isRead = source && !!source.isInCell === !!context.isInCell && readText(text, context, letters);
    const fitted = isRead ? fitLetters(letters, shownLetters(block), text) : undefined;
    known.set(block, fitted ? { block, text, letters: fitted, whole: fitted.groups.at(-1)! } : null);
  }
  return known.get(block) ?? undefined;
}

/** The text as if nobody had written it before, the plainest way first. */
function newWritings(block: Node, { isInCell }: WritingContext): string[] {
  const isHeading = block.type.name === "heading";
  const lineEnd = isInCell ? "<br>" : isHeading ? " " : undefined;
  const children = block.isTextblock ? inlineTree(block.children, lineEnd) : [mediaTree(block)];
  const node = isHeading
    ? { type: "heading", depth: block.attrs.level as 1, children }
    : { type: "paragraph", children };
  const own = node as RootContent;
  const all = [...(block.isTextblock ? writings([own]) : []), writeTree({ type: "root", children: [own] })];
  return isInCell ? all.map((text) => escapeBars(text).trim()) : all;
}

const openingOf = ({ type, attrs }: Node) => (type.name === "heading" ? `${"#".repeat(attrs.level as number)} ` : "");
