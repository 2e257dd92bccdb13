import type { Archive, Attributes } from "./archive";

const marks = new Map(Object.entries({ tab: "\t", br: "\n", cr: "\n", "line-break": "\n", s: " " }));
const paragraphs = new Set(["p", "h"]);
const cells = new Set(["tc", "table-cell", "covered-table-cell"]);
const rows = new Set(["tr", "table-row"]);
/** Tab stops, second copies for older programs, what was struck out, and phonetic guides. */
const unseen = new Set(["tabs", "tabLst", "Fallback", "tracked-changes", "rt", "ruby-text"]);
/** A sheet says of its last empty cell that it repeats thousands of times. */
const MAX_REPEATS = 256;

/** What is to be read where an element begins and where it ends, beside its own text. */
export interface Additions {
  open(name: string, attributes: Attributes): string;
  close(name: string): string;
}

/** Paragraphs as lines, table cells apart by tabs. `holdsWords` tells the elements whose text is read. */
export function flowingText(
  archive: Archive,
  part: string,
  holdsWords: (element: string) => boolean,
  additions?: Additions,
): string {
  const page = { text: "", repeats: 1 };
  /** The page, and the cells that are open on it. */
  const open = [page];
  let unseenDepth = 0;
  function write(text: string): void {
    if (unseenDepth === 0) open.at(-1)!.text += text;
  }

  archive.walk(part, {
    open(name, attributes) {
      if (unseen.has(name)) unseenDepth++;
      else if (cells.has(name)) open.push({ text: "", repeats: Number(attributes["table:number-columns-repeated"]) });
      else write(marks.get(name) ?? "");
      if (additions) write(additions.open(name, attributes));
    },
    close(name) {
      if (additions) write(additions.close(name));
      if (unseen.has(name)) unseenDepth--;
      else if (paragraphs.has(name) || rows.has(name)) write("\n");
      else if (cells.has(name)) {
        const { text, repeats } = open.pop()!;
        write(`${text.trim().replace(/\s+/g, " ")}\t`.repeat(repeats > 1 ? Math.min(repeats, MAX_REPEATS) : 1));
      }
    },
    text: (text, parent) => holdsWords(parent) && write(text),
  });
  const lines = page.text.split("\n").map((line) => line.trimEnd());
  return lines.join("\n").trimEnd();
}
