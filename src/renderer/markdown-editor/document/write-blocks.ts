import type { Node } from "@tiptap/pm/model";
import { fenceAround } from "./plain-text";
import { sources, type Source } from "./source";
import { openingOf, withLeads, writeHolder } from "./write-holder";
import { writeList } from "./write-list";
import { writeTable } from "./write-table";
import { writeTextBlock } from "./write-text";
import type { WritingContext } from "./writing-context";

/** Writes a block as it was, or what has changed in it into the text of the one that it was made of. */
export function writeBlock(block: Node, old: Node | undefined, context: WritingContext): Source {
  const known = sources.get(block);
  if (known && !!known.isInCell === !!context.isInCell) return known;
  const source = writeChanged(block, old, context);
  sources.set(block, context.isInCell ? { ...source, isInCell: true } : source);
  return source;
}

function writeChanged(block: Node, old: Node | undefined, context: WritingContext): Source {
  const same = old?.type === block.type ? old : undefined;
  switch (block.type.name) {
    case "paragraph":
    case "heading":
    case "markdownImage":
    case "markdownVideo":
      return { text: writeTextBlock(block, context) };
    case "verbatimBlock":
      return { text: indentOf(same) + block.textContent };
    case "codeBlock":
      return { text: writeCode(block, same) };
    case "horizontalRule":
      return { text: "---" };
    case "blockquote":
      return writeHolder(block, same, { opening: openingOf(same) ?? "> ", lead: "> " }, context);
    case "table":
      return writeTable(block, same, context);
    default:
      return writeList(block, old, context);
  }
}

const indentOf = (old: Node | undefined) => (old && /^[\uFEFF \t]*/.exec(sources.get(old)?.text ?? "")![0]) ?? "";

function writeCode(block: Node, old: Node | undefined): string {
  const code = block.textContent;
  const info = (block.attrs.language as string | null) ?? "";
  const before = old && sources.get(old)?.text;
  const [, opening, fence, inner, closing] =
    /^([ \t]*(`{3,}|~{3,}).*\n)([^]*?)(\n?[ \t]*\2[^\n]*)$/.exec(before ?? "") ?? [];
  const isSame = old?.attrs.language === block.attrs.language;
  if (opening && isSame && !code.includes(fence!)) {
    const lines = withLeads(code, indentOf(old), { own: old!.textContent, written: inner! });
    return `${opening}${lines}\n${closing!.replace(/^\n/, "")}`;
  }
  const indent = /^(?: {4}|\t)/.exec(before ?? "")?.[0];
  // Blank lines around indented code would not count.
  if (indent && !info && /^[^\n]*\S/.test(code) && /\S[^\n]*$/.test(code)) {
    return withLeads(code, indent, { own: old!.textContent, written: before! });
  }
  const own = fenceAround(code, 3);
  return `${own}${info}\n${code}\n${own}`;
}
