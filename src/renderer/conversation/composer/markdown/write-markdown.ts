import type { Mark, Node } from "@tiptap/pm/model";
import { CHIP_SIGN } from "../chip-rules";

/**
 * The Markdown of a block and all in it. Text is never escaped: its reader is a model, which must get paths, formulas
 * and names as they were typed.
 */
export function writeMarkdown(node: Node): string {
  switch (node.type.name) {
    case "paragraph":
      return writeInline(node.children);
    case "heading":
      return `${"#".repeat(node.attrs.level as number)} ${writeInline(node.children)}`;
    case "codeBlock": {
      const fence = fenceAround(node.textContent, 3);
      return `${fence}${(node.attrs.language as string | null) ?? ""}\n${node.textContent}\n${fence}`;
    }
    case "blockquote":
      return writeBlocks(node).replace(/^(.?)/gm, (first) => (first ? `> ${first}` : ">"));
    case "bulletList":
      return node.children.map((item) => writeItem(item, "- ")).join("\n");
    case "orderedList":
      return node.children.map((item, place) => writeItem(item, `${Number(node.attrs.start) + place}. `)).join("\n");
    case "horizontalRule":
      return "---";
    case "table":
      return writeTable(node);
    default:
      return writeBlocks(node);
  }
}

/** A part of a document. What lies inside one line, list item or block of code comes without the signs around it. */
export function writeRange(doc: Node, from: number, to: number): string {
  const start = doc.resolve(from);
  const around = start.node(start.sharedDepth(to));
  const { content } = doc.slice(from, to);
  return around.isTextblock ? writeInline(content.content) : writeMarkdown(around.copy(content));
}

function writeBlocks(parent: Node): string {
  return parent.children.reduce((before, block, place) => {
    const isSubList = parent.type.name === "listItem" && block.type.name.endsWith("List");
    const gap = place === 0 ? "" : isSubList || block.attrs.continues ? "\n" : "\n\n";
    return before + gap + writeMarkdown(block);
  }, "");
}

function writeItem(item: Node, marker: string): string {
  return marker + writeBlocks(item).replace(/\n(?=.)/g, `\n${" ".repeat(marker.length)}`);
}

function writeTable(table: Node): string {
  const writeCell = (cell: Node) => writeBlocks(cell).trim().replace(/\n+/g, " ").replaceAll("|", "\\|");
  const rows = table.children.map((row) => row.children.map(writeCell)).filter((cells) => cells.length > 0);
  if (rows.length === 0) return "";
  const width = rows.reduce((widest, cells) => Math.max(widest, cells.length), 0);
  const line = (cells: string[]) =>
    `| ${Array.from({ length: width }, (_, place) => cells[place] ?? "").join(" | ")} |`;
  return rows.toSpliced(1, 0, Array<string>(width).fill("---")).map(line).join("\n");
}

/** Neighbours that share a mark stand inside one pair of its signs. `open` are the marks around all of `nodes`. */
function writeInline(nodes: readonly Node[], open: readonly Mark[] = []): string {
  let text = "";
  for (let start = 0; start < nodes.length;) {
    const node = nodes[start]!;
    const mark = node.marks.find((each) => !each.isInSet(open));
    let end = start + 1;
    while (mark && end < nodes.length && mark.isInSet(nodes[end]!.marks)) end++;
    text += mark ? writeMarked(mark, writeInline(nodes.slice(start, end), [...open, mark])) : leafText(node);
    start = end;
  }
  return text;
}

export const leafText = (node: Node) => node.text ?? (node.type.name === "hardBreak" ? "\n" : CHIP_SIGN);

function writeMarked(mark: Mark, text: string): string {
  if (mark.type.name === "code") {
    const fence = fenceAround(text, 1);
    const gap = text.startsWith("`") || text.endsWith("`") ? " " : "";
    return fence + gap + text + gap + fence;
  }
  // Signs that touch a blank on their inner side would not count.
  const inner = text.trim();
  return inner ? text.replace(inner, () => withSigns(mark, inner)) : text;
}

const signs: Readonly<Record<string, string>> = { bold: "**", italic: "*", strike: "~~" };

function withSigns({ type, attrs }: Mark, text: string): string {
  if (type.name === "underline") return `<u>${text}</u>`;
  if (type.name === "link") return attrs.href === text ? text : `[${text}](${writeAddress(attrs.href as string)})`;
  const sign = signs[type.name] ?? "";
  return sign + text + sign;
}

export function writeAddress(address: string): string {
  return address.replace(/\s/g, encodeURIComponent).replaceAll("(", "%28").replaceAll(")", "%29");
}

function fenceAround(code: string, shortest: number): string {
  return "`".repeat((code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest));
}
