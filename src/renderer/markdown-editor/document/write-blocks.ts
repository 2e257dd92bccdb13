/*
 * Finds the Markdown for a block, staying as close as it can to what was written before.
 * `writeBlock` returns the source remembered for the node, or lets `chooseWriting` pick among the
 * candidates of `writingsOf` and remembers the result in `sources`. The candidates run from the
 * old form with the changes put in to a form written from scratch, and the generator makes each
 * one when it is asked for.
 */
import type { Node } from "@tiptap/pm/model";
import { chooseWriting } from "./choose-writing";
import { fenceAround } from "./plain-text";
import { sources, type Source } from "./source";
import { writeAnew } from "./write-anew";
import { openingOf, withLeads, writeHolder, writeHolderAnew } from "./write-holder";
import { writeList } from "./write-list";
import { writeTable } from "./write-table";
import { writeText } from "./write-text";
import type { Writing, WritingContext } from "./writing-context";

/** Writes a block as it was, or what has changed in it into the text of the one that it was made of. */
export function writeBlock(block: Node, old: Node | undefined, context: WritingContext): Source {
  const known = sources.get(block);
  // Cells write bars and line ends in another way, so a source from outside a table does not serve
  // inside one, nor the other way round.
  if (known && !!known.isInCell === !!context.isInCell && !context.isMisread) return known;
  const source = chooseWriting(block, context, () => writingsOf(block, old, context));
  sources.set(block, context.isInCell ? { ...source, isInCell: true } : source);
  return source;
}

function* writingsOf(block: Node, old: Node | undefined, context: WritingContext): Generator<Writing> {
  // A block that has changed its type cannot take over the old signs.
  const same = old?.type === block.type ? old : undefined;
  switch (block.type.name) {
    case "paragraph":
    case "heading":
    case "markdownImage":
    case "markdownVideo":
      return yield* writeText(block, context);
    case "verbatimBlock":
      return yield { text: indentOf(same) + block.textContent, isSure: true };
    case "codeBlock":
      yield { text: writeCode(block, same) };
      return yield { text: writeCode(block, undefined) };
    case "horizontalRule":
      return yield { text: "---", isSure: true };
    case "blockquote": {
      const form = { opening: openingOf(same) ?? "> ", lead: "> " };
      yield writeHolder(block, same, form, context);
      return yield* writeHolderAnew(block, { ...form, opening: "> " }, context);
    }
    case "table":
      yield writeTable(block, same, context);
      break;
    default:
      // Here `old` may be of another type, unlike `same`. Without one, the block's own source
      // serves if it has one that `writeBlock` did not accept.
      yield writeList(block, old ?? (sources.has(block) ? block : undefined), context);
      yield writeList(block, undefined, context);
  }
  // Last resort for tables and lists. The bullet differs from "-" if `context.signs` already has
  // that.
  yield { text: writeAnew([block], context.signs.includes("-") ? "*" : "-") };
}

const indentOf = (old: Node | undefined) => (old && /^[\uFEFF \t]*/.exec(sources.get(old)?.text ?? "")![0]) ?? "";

function writeCode(block: Node, old: Node | undefined): string {
  const code = block.textContent;
  const info = (block.attrs.language as string | null) ?? "";
  const before = old && sources.get(old)?.text;
  // "```js\na\n```" splits into the opening line, the fence, the inner "a" and the closing
  // "\n```". In an empty block the closing fence follows the opening line directly, so its line
  // end is optional. Without a match all parts are undefined.
  const [, opening, fence, inner, closing] =
    /^([ \t]*(`{3,}|~{3,}).*\n)([^]*?)(\n?[ \t]*\2[^\n]*)$/.exec(before ?? "") ?? [];
  const isSame = old?.attrs.language === block.attrs.language;
  // The old fence cannot stay if the code now contains it, since it could end the block too early,
  // nor if the language has changed, since the opening line names it.
  if (opening && isSame && !code.includes(fence!)) {
    const lines = withLeads(code, indentOf(old), { own: old!.textContent, written: inner! });
    return `${opening}${lines}\n${closing!.replace(/^\n/, "")}`;
  }
  // Four blanks or a tab before the old text mean code without a fence, which has no room for a
  // language.
  const indent = /^(?: {4}|\t)/.exec(before ?? "")?.[0];
  // Blank lines around indented code would not count.
  if (indent && !info && /^[^\n]*\S/.test(code) && /\S[^\n]*$/.test(code)) {
    return withLeads(code, indent, { own: old!.textContent, written: before! });
  }
  const own = fenceAround(code, 3);
  return `${own}${info}\n${code}\n${own}`;
}
