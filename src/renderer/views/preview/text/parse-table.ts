/**
 * A table that is written as text. Quoted cells may hold separators, line ends and doubled quotes. Files of millions of
 * rows are opened too, so a row is taken apart only when somebody looks at it.
 */
export interface WrittenTable {
  readonly rowCount: number;
  /** Of the longest row. */
  readonly columnCount: number;
  row(index: number): readonly string[];
}

export function readTable(text: string, separator: string): WrittenTable {
  const starts: number[] = [];
  const ends: number[] = [];
  let columnCount = 0;
  const separators = placesOf(text, separator);
  const lineEnds = placesOf(text, "\n");
  const quotes = placesOf(text, '"');
  for (let start = 0, cell = 0, columns = 1; cell <= text.length;) {
    let end = lineEnds(cell);
    if (quotes(cell) < end) {
      const from = endOfQuoted(text, cell);
      const next = separators(from);
      end = lineEnds(from);
      if (next < end) {
        columns += 1;
        cell = next + 1;
        continue;
      }
    } else columns += countOf(separator.charCodeAt(0), text, cell, end);
    if (columns > 1 || !/^("")?\r?$/.test(text.slice(start, Math.min(end, start + 4)))) {
      starts.push(start);
      ends.push(end);
      columnCount = Math.max(columnCount, columns);
    }
    start = cell = end + 1;
    columns = 1;
  }

  const rows = new Map<number, string[]>();
  return {
    rowCount: starts.length,
    columnCount,
    row(index) {
      const known = rows.get(index);
      if (known) return known;
      const row = cellsOf(text.slice(starts[index], ends[index]), separator);
      if (rows.size > MOST_HELD) rows.clear();
      rows.set(index, row);
      return row;
    },
  };
}

const MOST_HELD = 1_000;

/** Answers where the next one stands, for places that never go back; the end of the text when there is none. */
function placesOf(text: string, sign: string): (from: number) => number {
  let place = -1;
  return (from) => {
    if (place >= from) return place;
    const found = text.indexOf(sign, from);
    return (place = found === -1 ? text.length : found);
  };
}

function countOf(sign: number, text: string, start: number, end: number): number {
  let count = 0;
  for (let at = start; at < end; at++) if (text.charCodeAt(at) === sign) count += 1;
  return count;
}

/** Where the search for the end of a cell begins. */
function endOfQuoted(text: string, cell: number): number {
  if (text[cell] !== '"') return cell;
  for (let at = cell + 1; ; at += 2) {
    at = text.indexOf('"', at);
    if (at === -1) return text.length;
    if (text[at + 1] !== '"') return at + 1;
  }
}

function cellsOf(row: string, separator: string): string[] {
  const written = row.endsWith("\r") ? row.slice(0, -1) : row;
  if (!written.includes('"')) return written.split(separator);
  const cells: string[] = [];
  let cell = "";
  let isQuoted = false;
  for (let index = 0; index < written.length; index++) {
    const letter = written[index]!;
    if (isQuoted) {
      if (letter !== '"') cell += letter;
      else if (written[index + 1] === '"') cell += written[++index];
      else isQuoted = false;
    } else if (letter === '"' && cell === "") isQuoted = true;
    else if (letter === separator) {
      cells.push(cell);
      cell = "";
    } else cell += letter;
  }
  return [...cells, cell];
}
