import { plainTextOf } from "@riziro/shared/plain-text";
import type { Root } from "mdast";
import type { TextBlock } from "../split-blocks";
import { cellsOf } from "../table-cells";

/** A paragraph, heading, list item, table or piece of code, as it stands on the page and as it was written. */
export interface CopyableBlock {
  element: HTMLElement;
  source: string;
  isTable: boolean;
}

export interface CopyFormats {
  text: "markdown" | "plainText";
  table: "markdown" | "tsv";
}

/** Lets each paragraph, heading and list item say which lines it was made from. */
export function sourceLines() {
  return (tree: Root) => {
    for (const node of tree.children.flatMap((child): Root["children"] =>
      child.type === "list" ? child.children : [child],
    )) {
      if (!node.position) continue;
      const dataLines = `${node.position.start.line}-${node.position.end.line}`;
      node.data = { ...node.data, hProperties: { ...node.data?.hProperties, dataLines } };
    }
  };
}

/** `root` holds an element for each of the blocks, up to where a long text still waits to be drawn. */
export function copyableBlocksIn(root: HTMLElement, blocks: readonly TextBlock[]): CopyableBlock[] {
  const elements = root.querySelectorAll<HTMLElement>("[data-source-line]:not(.riziro-section)");
  return [...elements].flatMap((element, index) => {
    const block = blocks[index]!;
    const whole = { element, source: markdownOf(block), isTable: block.kind === "table" };
    if (block.kind !== "markdown") return whole;
    const lines = block.source.split("\n");
    const parts = [...element.querySelectorAll<HTMLElement>("[data-lines]")];
    if (parts.length === 0) return whole;
    return parts.map((part) => {
      const [first, last] = part.dataset.lines!.split("-").map(Number);
      return { element: part, source: lines.slice(first! - 1, last).join("\n"), isTable: false };
    });
  });
}

function markdownOf(block: TextBlock): string {
  if (block.kind === "table") return [block.head, ...block.rows].join("\n");
  if (block.kind !== "code") return block.kind === "markdown" ? block.source : block.text;
  const fence = `\`${(block.code.match(/^`{3,}/gm) ?? []).reduce((a, b) => (b.length > a.length ? b : a), "``")}`;
  return `${fence}${block.language}\n${block.code}\n${fence}`;
}

/** Text and tables together have only Markdown in common. */
export function copiedText(blocks: readonly CopyableBlock[], formats: CopyFormats): string {
  const tables = blocks.filter(({ isTable }) => isTable).length;
  const isTsv = tables === blocks.length && formats.table === "tsv";
  const isPlain = tables === 0 && formats.text === "plainText";
  const isItem = (block?: CopyableBlock) => block?.element.tagName === "LI";
  return blocks
    .map((block, index) => {
      const gap = index === 0 ? "" : isItem(block) && isItem(blocks[index - 1]) ? "\n" : "\n\n";
      return gap + (isTsv ? tsvOf(block.source) : isPlain ? plainTextOf(block.source) : block.source);
    })
    .join("");
}

function tsvOf(table: string): string {
  const lines = table.split("\n");
  const columns = cellsOf(lines[1]!).length;
  const rows = lines.toSpliced(1, 1);
  const plainCell = (cell: string) => plainTextOf(cell.trim()).replaceAll("\t", " ");
  return rows.map((row) => cellsOf(row, columns).map(plainCell).join("\t")).join("\n");
}
