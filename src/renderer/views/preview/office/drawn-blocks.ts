/** The text of a document that is drawn page by page, put together from the runs in which its library draws it. */

/** Some letters of one line. */
export interface DrawnRun {
  readonly text: string;
  /** The paragraph, or the shape, to which it belongs. */
  readonly block: string;
  readonly cell?: TableCell | undefined;
  /** Headers, footers, remarks and what is crossed out are found, and belong to no text that goes on from page to page. */
  readonly isAside?: boolean;
  /** Where it stands on its page. Undefined where lines go from top to bottom. */
  readonly place?: RunPlace | undefined;
  /** A message that stands on a card beside the page: which one of which thread. */
  readonly remark?: { readonly thread: string; readonly message: number };
}

interface TableCell {
  readonly row: string;
  readonly column: number;
}

interface RunPlace {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  /** How wide a Chinese letter is. */
  readonly letter: number;
}

/** A run in the text of its block. */
interface Piece {
  readonly page: number;
  /** Among those of its page. */
  readonly run: number;
  readonly start: number;
  readonly length: number;
}

export interface DrawnBlock {
  readonly text: string;
  readonly pieces: readonly Piece[];
  readonly cell?: TableCell | undefined;
  readonly isAside?: boolean | undefined;
}

/** Null stands for what was drawn and never written. A paragraph that goes on on the next page is one block. */
export function blocksOf(pages: readonly (readonly (DrawnRun | null)[])[]): DrawnBlock[] {
  const blocks: DrawnBlock[] = [];
  let placeOf = new Map<string, number>();
  for (const [page, runs] of pages.entries()) {
    const its = new Map<string, number>();
    const written = runs.flatMap((run, index) => (run?.text ? [{ ...run, index }] : []));
    for (const [key, drawn] of Map.groupBy(written, ({ block }) => block)) {
      const block = blockOf(drawn, page);
      const place = placeOf.get(key) ?? -1;
      const before = blocks[place];
      // The heading of a long table stands on each of its pages.
      const isRepeated = before?.text === block.text;
      if (before && !block.isAside && !isRepeated) {
        blocks[place] = joined(before, block);
        its.set(key, place);
      } else its.set(key, blocks.push({ ...block, isAside: block.isAside || isRepeated }) - 1);
    }
    placeOf = its;
  }
  return blocks;
}

function blockOf(runs: readonly (DrawnRun & { index: number })[], page: number): DrawnBlock {
  const { cell, isAside } = runs[0]!;
  const gaps = gapsIn(runs);
  const pieces: Piece[] = [];
  let text = "";
  for (const [place, { index, text: its }] of runs.entries()) {
    if (!/\s$/.test(text)) text += gaps[place]!;
    pieces.push({ page, run: index, start: text.length, length: its.length });
    text += its;
  }
  return { text, pieces, cell, isAside };
}

const joined = (before: DrawnBlock, block: DrawnBlock): DrawnBlock => ({
  ...before,
  text: before.text + block.text,
  pieces: [...before.pieces, ...block.pieces.map((piece) => ({ ...piece, start: piece.start + before.text.length }))],
});

const HAN = /^\p{scx=Han}/u;

/** What stands before each run: tabs and ends of lines are written, and drawn as nothing. */
function gapsIn(runs: readonly DrawnRun[]): ("" | "\t" | "\n")[] {
  const lines: { left: number; right: number; letter: number }[] = [];
  const gaps: ("" | "\t" | undefined)[] = [];
  let before: RunPlace | undefined;
  for (const { place } of runs) {
    if (!place) return runs.map(() => "");
    const { left, top, width, letter } = place;
    const room = before ? left - before.left - before.width : -Infinity;
    const isSameLine = before && room > -letter / 2 && Math.abs(top - before.top) < letter;
    if (isSameLine) lines.at(-1)!.right = left + width;
    else lines.push({ left, right: left + width, letter });
    gaps.push(isSameLine ? (room > letter / 2 ? "\t" : "") : undefined);
    before = place;
  }
  const right = Math.max(...lines.map((line) => line.right));
  const width = Math.max(...lines.map((line) => line.right - line.left));
  let line = -1;
  return gaps.map((gap, run) => {
    if (gap !== undefined) return gap;
    line += 1;
    if (line === 0) return "";
    const ended = lines[line - 1]!;
    // What would have had to fit, so that the line did not have to end: a word, or letters that stay together.
    const { text, place } = runs[run]!;
    const needed = 2 * ended.letter + (/^[\p{L}\p{N}]/u.test(text) && !HAN.test(text) ? place!.width : 0);
    const isFull = ended.right + needed > right || ended.right - ended.left + needed > width;
    return isFull ? "" : "\n";
  });
}

/** The parts of runs that a place in a block covers. */
export const runsAt = ({ pieces }: DrawnBlock, from: number, to: number) =>
  pieces
    .filter(({ start, length }) => start < to && start + length > from)
    .map(({ page, run, start, length }) => ({
      page,
      run,
      from: Math.max(from - start, 0),
      to: Math.min(to - start, length),
    }));

/** As it is pasted elsewhere: a paragraph is a line, and so is the row of a table, with its cells apart. */
export function writtenText(blocks: readonly DrawnBlock[]): string {
  let text = "";
  let before: TableCell | undefined;
  for (const { text: its, cell, isAside } of blocks) {
    if (isAside) continue;
    if (cell && cell.row === before?.row) {
      text += cell.column > before.column ? "\t".repeat(cell.column - before.column) : " ";
    } else text += (text && "\n") + "\t".repeat(cell?.column ?? 0);
    text += its;
    before = cell;
  }
  return text;
}
