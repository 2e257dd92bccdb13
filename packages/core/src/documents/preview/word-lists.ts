/*
 * Works out the number or bullet before each paragraph from the binary list tables of a Word
 * document. The tables are read once into levels by list, and the returned function then looks up
 * a paragraph's level and advances a running count for its list. It must therefore be called once
 * per paragraph, in document order.
 */
import type { Property } from "./word-properties";

interface Level {
  start: number;
  /** How its numbers are written. */
  form: number;
  /** The sign with the number of a level stands for that level's number. */
  text: string;
}

const LEVEL = 0x260a;
const LIST = 0x460b;
const BULLET = 23;

/** Tells, paragraph by paragraph, the number or sign that Word sets before it: none of them stands in the text. */
export function createNumbering(tables: Buffer, listsAt: number, listUsesAt: number) {
  const levels = readLists(tables, listsAt);
  // A four-byte count comes first, then records of 16 bytes, each beginning with the id of its
  // list. An offset of 0 means there are none.
  const uses = Array.from({ length: listUsesAt ? tables.readUInt32LE(listUsesAt) : 0 }, (_, index) =>
    tables.readInt32LE(listUsesAt + 4 + index * 16),
  );
  const counts = new Map<number, number[]>();

  return (known: readonly Property[]): string => {
    const value = (code: number) => known.findLast((property) => property.code === code)?.value ?? 0;
    // Uses are numbered from 1, so a paragraph without the property looks up index -1 and gets no
    // sign.
    const list = uses[value(LIST) - 1];
    const own = list === undefined ? undefined : levels.get(list);
    const depth = value(LEVEL);
    const level = own?.[depth];
    if (list === undefined || !own || !level) return "";
    if (level.form === BULLET) return "•";
    const count = counts.get(list) ?? [];
    count[depth] = (count[depth] ?? level.start - 1) + 1;
    // Cutting off the deeper levels makes them start anew: after counts 2, 3 a paragraph at depth
    // 0 leaves just 3, and the next one at depth 1 begins at its `start`.
    count.length = depth + 1;
    counts.set(list, count);
    const signs = Array.from(level.text, (sign) => {
      const place = sign.charCodeAt(0);
      // Codes 0 to 8 stand for levels, the rest is literal. With counts 2 and 3 in decimal form,
      // code 0, a dot and code 1 give "2.3". A level not yet counted shows its `start`.
      return place > 8 ? sign : written(count[place] ?? own[place]?.start ?? 1, own[place]?.form ?? 0);
    });
    return signs.join("");
  };
}

function readLists(tables: Buffer, at: number): Map<number, Level[]> {
  const lists = new Map<number, Level[]>();
  const count = at ? tables.readUInt16LE(at) : 0;
  // The levels of all lists follow after the last 28-byte head, so `place` runs on from list to
  // list and is not reset.
  let place = at + 2 + count * 28;
  for (let index = 0; index < count; index++) {
    const head = at + 2 + index * 28;
    const isSimple = (tables[head + 26]! & 1) === 1;
    const levels = Array.from({ length: isSimple ? 1 : 9 }, () => {
      const [start, form] = [tables.readInt32LE(place), tables[place + 4]!];
      // Two stretches of variable length, their sizes in bytes 24 and 25, lie between the fixed 28
      // bytes and the text.
      const text = place + 28 + tables[place + 24]! + tables[place + 25]!;
      const length = tables.readUInt16LE(text) * 2;
      place = text + 2 + length;
      return { start, form, text: tables.toString("utf16le", text + 2, text + 2 + length) };
    });
    lists.set(tables.readInt32LE(head), levels);
  }
  return lists;
}

const digits = "零一二三四五六七八九";

function written(number: number, form: number): string {
  if (form === 1 || form === 2) return form === 1 ? roman(number) : roman(number).toLowerCase();
  if (form === 3 || form === 4) return String.fromCharCode((form === 3 ? 64 : 96) + (((number - 1) % 26) + 1));
  if ((form === 18 || form === 28) && number <= 20) return String.fromCharCode(0x2460 + number - 1);
  if ([10, 11, 16, 33, 35, 37, 39].includes(form) && number < 100) return chinese(number);
  return form === 22 && number < 10 ? `0${number}` : String(number);
}

function chinese(number: number): string {
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  if (tens === 0) return digits[ones]!;
  // A single ten goes without its digit: 12 is 十二, but 20 is 二十.
  return `${tens > 1 ? digits[tens] : ""}十${ones > 0 ? digits[ones] : ""}`;
}

function roman(number: number): string {
  const signs = { M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 };
  let [text, left] = ["", number];
  // Signs run from largest to smallest with the subtractive pairs among them, so 14 takes X, then
  // IV.
  for (const [sign, value] of Object.entries(signs)) for (; left >= value; left -= value) text += sign;
  return text;
}
