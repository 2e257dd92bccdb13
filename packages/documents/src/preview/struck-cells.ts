import { CFB, utils } from "@e965/xlsx";

const FONT = 0x31;
const LOOK = 0xe0;
const SHEET = 0x85;
const [BEGINNING, END] = [0x809, 0x0a];
const MANY_NUMBERS = 0xbd;
/** Those that begin with their row, their column and their look. */
const cells = new Set([0x06, 0xd6, 0xfd, 0x203, 0x204, 0x205, 0x27e]);
const STRUCK = 8;

/** The cells of older workbooks that are crossed out as a whole, sheet by sheet: the library does not tell them. */
export function struckCells(bytes: Uint8Array): string[][] {
  if (!Buffer.from(bytes.subarray(0, 4)).equals(Buffer.from("d0cf11e0", "hex"))) return [];
  const container = CFB.read(bytes, { type: "buffer" });
  const file = Buffer.from((CFB.find(container, "/Workbook") ?? CFB.find(container, "/Book"))?.content ?? []);
  const fonts: boolean[] = [];
  const looks: boolean[] = [];
  const sheets: number[] = [];
  for (const { kind, data } of records(file, 0)) {
    if (kind === FONT) fonts.push((data.readUInt16LE(2) & STRUCK) > 0);
    // No font has the number 4.
    if (kind === FONT && fonts.length === 4) fonts.push(false);
    if (kind === LOOK) looks.push(fonts[data.readUInt16LE(0)] ?? false);
    if (kind === SHEET) sheets.push(data.readUInt32LE(0));
  }
  if (!looks.includes(true)) return [];
  return sheets
    .sort((a, b) => a - b)
    .map((start) => {
      const found: string[] = [];
      for (const { kind, data } of records(file, start)) {
        const isMany = kind === MANY_NUMBERS;
        if (!isMany && !cells.has(kind)) continue;
        const [row, column] = [data.readUInt16LE(0), data.readUInt16LE(2)];
        const count = isMany ? (data.length - 6) / 6 : 1;
        for (let index = 0; index < count; index++) {
          if (looks[data.readUInt16LE(4 + index * 6)]) found.push(utils.encode_cell({ r: row, c: column + index }));
        }
      }
      return found;
    });
}

/** Of one part of the file, without those of the charts in it. */
function* records(file: Buffer, start: number): Generator<{ kind: number; data: Buffer }> {
  let depth = 0;
  for (let place = start; place + 4 <= file.length;) {
    const [kind, length] = [file.readUInt16LE(place), file.readUInt16LE(place + 2)];
    place += 4;
    if (place + length > file.length) return;
    if (kind === BEGINNING) depth++;
    if (kind === END && --depth <= 0) return;
    if (depth === 1) yield { kind, data: file.subarray(place, place + length) };
    place += length;
  }
}
