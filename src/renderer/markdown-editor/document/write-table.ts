/*
 * Writes a table back into Markdown, from the table through its rows down to the cells. Each row
 * and cell that has a source is returned as it is; the others are written into the text of their
 * old partner where the form allows, or else laid out anew. The places recorded on the way are
 * offsets into the text just made, and the next writing cuts the old text by them.
 */
import type { Node } from "@tiptap/pm/model";
import { sources, type Source } from "./source";
import { openingOf, writeHolder } from "./write-holder";
import type { Writing, WritingContext } from "./writing-context";

/** Rows and cells that nobody has changed stay as they were, with their blanks; so does the line that rules the columns. */
export function writeTable(table: Node, old: Node | undefined, context: WritingContext): Writing {
  const known = old && sources.get(old);
  // The first row ends at places[1], so the piece behind the next line break is the line that
  // rules the columns.
  const rule = known?.places && known.text.slice(known.places[1]).split("\n")[1];
  const wanted = alignsOf(table.firstChild!);
  const isSameForm = rule !== undefined && alignsOf(old!.firstChild!).join() === wanted.join();
  // With as many rows as before, the ruling line is carried along as part of the gap below the
  // first row. Otherwise the lines are put together below, as that line is no row and has no
  // place.
  if (isSameForm && old!.childCount === table.childCount) {
    return writeHolder(table, old, { opening: openingOf(old)!, lead: "", gap: "\n" }, context, writeRow);
  }
  const indent = /^[ \t]*/.exec(known?.text ?? "")![0];
  const rows = table.children.map((row, place) => writeRow(row, old?.maybeChild(place) ?? undefined, context).text);
  const lines = [
    indent + rows[0]!,
    isSameForm ? rule : indent + lineOf(wanted),
    ...rows.slice(1).map((row) => indent + row),
  ];
  const places: number[] = [];
  let at = 0;
  for (const [place, line] of lines.entries()) {
    // The ruling line is skipped but still counted: after a header of 9 signs and a rule of 13,
    // the next row starts at 24.
    if (place !== 1) places.push(at + indent.length, at + line.length);
    at += line.length + 1;
  }
  return { text: lines.join("\n"), places };
}

const rules: Record<string, string> = { left: ":--", center: ":-:", right: "--:" };
const alignsOf = (row: Node) => row.children.map((cell) => rules[cell.attrs.align as string] ?? "---");
const lineOf = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;

function writeRow(row: Node, old: Node | undefined, context: WritingContext): Source {
  const known = sources.get(row);
  if (known) return known;
  const before = old && sources.get(old);
  const size = (before?.places?.length ?? 0) / 2;
  // Cells that the old text left out may stay out only while they are empty; words in one of them
  // need a new row.
  const isSame =
    size > 0 && old!.childCount === row.childCount && row.children.slice(size).every(({ textContent }) => !textContent);
  const source = isSame
    ? writeHolder(row, old, { opening: openingOf(old)!, lead: "", gap: " | ", size }, context, writeCell)
    : newRow(row.children.map((cell) => writeCell(cell, undefined, context).text));
  sources.set(row, source);
  return source;
}

function newRow(cells: readonly string[]): Source {
  const places: number[] = [];
  let at = 2;
  for (const cell of cells) {
    places.push(at, at + cell.length);
    // Three signs for " | " part the cells: in "| a | bc |" they stand at 2 to 3 and 6 to 8.
    at += cell.length + 3;
  }
  return { text: lineOf(cells), places };
}

/** Several paragraphs in a cell are lines of one. */
const writeCell = (cell: Node, old: Node | undefined, context: WritingContext): Source => {
  const known = sources.get(cell);
  if (known) return known;
  // The flag reaches the text inside, where a bare bar would end the cell.
  const source = writeHolder(cell, old, { opening: "", lead: "", gap: "<br>" }, { ...context, isInCell: true });
  sources.set(cell, source);
  return source;
};
