/*
 * Works out the number or bullet that stands before each paragraph of a Word file. Two tables are
 * read once: lists with their levels, and the uses that paragraphs point to, which may restart
 * some levels. The function handed back then looks up a paragraph's use, list and level, moves the
 * count on and fills in the level's text. Counts live on between calls, so it has to be called
 * once for each paragraph, in document order.
 */
import { numeral, type NumberFormat } from "../numerals";
import type { Property } from "./word-properties";

interface Level {
  start: number;
  /** How its numbers are written. */
  format: NumberFormat;
  /** The sign with the number of a level stands for that level's number. */
  text: string;
}

const LEVEL = 0x260a;
const LIST = 0x460b;
/** Numbers of other formats are written as plain ones. */
const formats: Readonly<Record<number, NumberFormat>> = {
  1: "upperRoman",
  2: "lowerRoman",
  3: "upperLetter",
  4: "lowerLetter",
  10: "chineseCounting",
  11: "chineseCounting",
  16: "chineseCounting",
  18: "decimalEnclosedCircle",
  22: "decimalZero",
  23: "bullet",
  28: "decimalEnclosedCircle",
  33: "chineseCounting",
  35: "chineseCounting",
  37: "chineseCounting",
  39: "chineseCounting",
};

/** Tells, paragraph by paragraph, the number or sign that Word sets before it: none of them stands in the text. */
export function createNumbering(tables: Buffer, listsAt: number, listUsesAt: number) {
  const levels = readLists(tables, listsAt);
  const uses = readUses(tables, listUsesAt);
  const begun = new Set<ListUse>();
  const counts = new Map<number, number[]>();

  return (known: readonly Property[]): string => {
    const value = (code: number) => known.findLast((property) => property.code === code)?.value ?? 0;
    // Uses are numbered from 1 in a paragraph's properties, so 0 or a missing property finds none
    // and gives an empty string.
    const use = uses[value(LIST) - 1];
    const own = use && levels.get(use.list);
    const depth = value(LEVEL);
    const level = own?.[depth];
    if (!use || !own || !level) return "";
    if (level.format === "bullet") return "•";
    const count = counts.get(use.list) ?? [];
    // Counts belong to the list, so several uses of it carry on one count unless a use restarts a
    // level. This happens at the first paragraph of a use only. One less is stored because the
    // next step adds one: a restart at 5 is kept as 4.
    if (!begun.has(use)) for (const [place, start] of use.restarts) count[place] = start - 1;
    begun.add(use);
    count[depth] = (count[depth] ?? level.start - 1) + 1;
    // Deeper levels are forgotten: after counts [1, 2], a paragraph at depth 0 leaves [2], and the
    // next at depth 1 begins at its start again.
    count.length = depth + 1;
    counts.set(use.list, count);
    const signs = Array.from(level.text, (sign) => {
      const place = sign.charCodeAt(0);
      return place > 8 ? sign : numeral(count[place] ?? own[place]?.start ?? 1, own[place]?.format);
    });
    return signs.join("");
  };
}

interface ListUse {
  list: number;
  /** Of the levels that begin anew there, their first numbers. */
  restarts: Map<number, number>;
}

/** The uses, then what each changes of its list's levels. */
function readUses(tables: Buffer, at: number): ListUse[] {
  const count = at ? tables.readUInt32LE(at) : 0;
  // Changes follow all the heads in the same order, so this place runs on from one use to the
  // next.
  let place = at + 4 + count * 16;
  return Array.from({ length: count }, (_, index) => {
    const head = at + 4 + index * 16;
    const restarts = new Map<number, number>();
    place += 4;
    for (let left = tables[head + 12]!; left > 0; left--) {
      const [start, flags] = [tables.readInt32LE(place), tables[place + 4]!];
      place += 8;
      // A whole level may follow the change. It is read even if nothing restarts, since only its
      // end tells where the next change begins.
      const level = flags & 32 ? readLevel(tables, place) : undefined;
      if (flags & 16) restarts.set(flags & 15, level?.start ?? start);
      place = level?.end ?? place;
    }
    return { list: tables.readInt32LE(head), restarts };
  });
}

function readLevel(tables: Buffer, at: number): Level & { end: number } {
  // Two blocks, with their lengths in bytes 24 and 25, stand before the text. With lengths 4 and 6
  // it begins 38 bytes in.
  const text = at + 28 + tables[at + 24]! + tables[at + 25]!;
  const end = text + 2 + tables.readUInt16LE(text) * 2;
  return {
    start: tables.readInt32LE(at),
    format: formats[tables[at + 4]!] ?? "decimal",
    text: tables.toString("utf16le", text + 2, end),
    end,
  };
}

function readLists(tables: Buffer, at: number): Map<number, Level[]> {
  const lists = new Map<number, Level[]>();
  const count = at ? tables.readUInt16LE(at) : 0;
  let place = at + 2 + count * 28;
  for (let index = 0; index < count; index++) {
    const head = at + 2 + index * 28;
    const isSimple = (tables[head + 26]! & 1) === 1;
    // Reading too many or too few levels would shift every list after this one.
    const levels = Array.from({ length: isSimple ? 1 : 9 }, () => {
      const level = readLevel(tables, place);
      place = level.end;
      return level;
    });
    lists.set(tables.readInt32LE(head), levels);
  }
  return lists;
}
