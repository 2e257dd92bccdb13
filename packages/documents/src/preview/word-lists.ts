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
  const uses = Array.from({ length: listUsesAt ? tables.readUInt32LE(listUsesAt) : 0 }, (_, index) =>
    tables.readInt32LE(listUsesAt + 4 + index * 16),
  );
  const counts = new Map<number, number[]>();

  return (known: readonly Property[]): string => {
    const value = (code: number) => known.findLast((property) => property.code === code)?.value ?? 0;
    const list = uses[value(LIST) - 1];
    const own = list === undefined ? undefined : levels.get(list);
    const depth = value(LEVEL);
    const level = own?.[depth];
    if (list === undefined || !own || !level) return "";
    if (level.format === "bullet") return "•";
    const count = counts.get(list) ?? [];
    count[depth] = (count[depth] ?? level.start - 1) + 1;
    count.length = depth + 1;
    counts.set(list, count);
    const signs = Array.from(level.text, (sign) => {
      const place = sign.charCodeAt(0);
      return place > 8 ? sign : numeral(count[place] ?? own[place]?.start ?? 1, own[place]?.format);
    });
    return signs.join("");
  };
}

function readLists(tables: Buffer, at: number): Map<number, Level[]> {
  const lists = new Map<number, Level[]>();
  const count = at ? tables.readUInt16LE(at) : 0;
  let place = at + 2 + count * 28;
  for (let index = 0; index < count; index++) {
    const head = at + 2 + index * 28;
    const isSimple = (tables[head + 26]! & 1) === 1;
    const levels = Array.from({ length: isSimple ? 1 : 9 }, () => {
      const [start, format] = [tables.readInt32LE(place), formats[tables[place + 4]!] ?? "decimal"];
      const text = place + 28 + tables[place + 24]! + tables[place + 25]!;
      const length = tables.readUInt16LE(text) * 2;
      place = text + 2 + length;
      return { start, format, text: tables.toString("utf16le", text + 2, text + 2 + length) };
    });
    lists.set(tables.readInt32LE(head), levels);
  }
  return lists;
}
