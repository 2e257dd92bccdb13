/*
 * Builds an mdast tree from editor blocks and has `writeTree` turn it into Markdown, without
 * looking at any earlier source. `treeOf` calls itself for blocks within blocks, while `itemOf`
 * and `cellOf` handle what differs in lists and tables. Text that must not be escaped, such as
 * HTML or the box of a task, goes in through `raw`.
 */
import type { Node } from "@tiptap/pm/model";
import type { List, ListItem, PhrasingContent, RootContent, TableCell } from "mdast";
import { inlineTree, mediaTree } from "./inline-tree";
import { isEmptyParagraph } from "./same-form";
import { writeTree, type AsWritten } from "./parser";

/** Blocks as if nobody had written them before, with a backslash before every sign that could mean something. */
export const writeAnew = (blocks: readonly Node[], bullet?: "-" | "*" | "+"): string =>
  writeTree({ type: "root", children: blocks.map((block) => treeOf(block)) }, {}, bullet);

/**
 * mdast has no type "written", so the cast lets it pass as inline content; `writeTree` shares the
 * `AsWritten` type.
 */
const raw = (value: string) => ({ type: "written", value }) satisfies AsWritten as unknown as PhrasingContent;

/** `lineEnd` takes the place of ends of lines. */
export function treeOf(block: Node, lineEnd?: string): RootContent {
  const { type, attrs, children, textContent } = block;
  const isShown = (node: Node) => node.isText;
  // Drops breaks before the first and after the last text. Break, text, break gives `slice(1, 2)`;
  // without any text it is `slice(-1, 0)`, which is empty.
  const line = children.slice(children.findIndex(isShown), children.findLastIndex(isShown) + 1);
  const blocksIn = () => children.map((child) => treeOf(child)) as ListItem["children"];
  switch (type.name) {
    case "heading":
      // A heading that begins with "#" ends with its line, so breaks within it become tags.
      return { type: "heading", depth: attrs.level as 1, children: inlineTree(line, "<br>") };
    case "paragraph":
      return { type: "paragraph", children: inlineTree(line, lineEnd) };
    case "markdownImage":
    case "markdownVideo":
      return { type: "paragraph", children: [mediaTree(block)] };
    case "codeBlock": {
      // "js title=x" gives the language "js" and the meta "title=x".
      const [lang, ...meta] = ((attrs.language as string | null) ?? "").split(" ");
      return { type: "code", lang: lang || null, meta: meta.join(" ") || null, value: textContent };
    }
    case "horizontalRule":
      return { type: "thematicBreak" };
    case "blockquote":
      return { type: "blockquote", children: blocksIn() };
    case "bulletList":
    case "taskList":
    case "orderedList": {
      const items = children.map(itemOf);
      const order = type.name === "orderedList" ? { ordered: true, start: attrs.start as number } : {};
      return { type: "list", ...order, spread: false, children: items } satisfies List;
    }
    case "table":
      return {
        type: "table",
        align: block.firstChild!.children.map((cell) => cell.attrs.align as "left" | null),
        children: children.map((row) => ({ type: "tableRow", children: row.children.map(cellOf) })),
      };
    default:
      return { type: "paragraph", children: [raw(textContent)] };
  }
}

function itemOf(item: Node): ListItem {
  const isTask = item.type.name === "taskItem";
  // Empty paragraphs are left out, except the first of a task, which has to carry the box.
  const shown = item.children.filter((child, place) => (isTask && place === 0) || !isEmptyParagraph(child));
  const children = shown.map((child) => treeOf(child)) as ListItem["children"];
  const [first] = children;
  if (isTask && first?.type === "paragraph") {
    first.children.unshift(raw(item.attrs.checked ? "[x] " : "[ ] "));
  }
  return { type: "listItem", spread: true, children };
}

/**
 * Reads the first paragraph of the cell and no other; a row has to stay on one line, hence the
 * tags for breaks.
 */
const cellOf = (cell: Node): TableCell => ({
  type: "tableCell",
  children: inlineTree(cell.firstChild!.children, "<br>"),
});
