/** Workbooks of every older and rarer format, through one library. */
import { read, set_cptable, SSF, utils, write, type CellObject, type ParsingOptions, type WorkBook } from "@e965/xlsx";
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import { builtInFormat, numberText } from "@riziro/shared/workbooks";
import { changeMarks, withChanges } from "../change-marks";
import { collectSheet, limits, sheetsMarkup } from "./sheets-markup";
import { struckCells } from "./struck-cells";

set_cptable(codePages);

/** Formats of days and times that no file spells out. */
const ofChina = [27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 50, 51, 52, 53, 54, 55, 56, 57, 58];
/** What the library takes for formats that each country writes in its own way. */
const american = new Map([
  ["m/d/yy", builtInFormat(14)],
  ["m/d/yy h:mm", builtInFormat(22)],
]);

function readBook(content: Uint8Array | string, options: ParsingOptions): WorkBook {
  // The library forgets them with some files.
  for (const id of ofChina) SSF.load(builtInFormat(id)!, id);
  return read(content, { ...options, type: typeof content === "string" ? "string" : "buffer", cellNF: true });
}

export function workbookMarkup(bytes: Uint8Array, title: string): string {
  const options = { dense: true, cellHTML: false, sheetRows: limits.rows * 2 };
  // Some programs write lines of text under the name of a workbook. Long numbers in them are no amounts: they stay text.
  const book = encodingOfText(bytes)
    ? readBook(decodePlainText(bytes), { ...options, raw: true })
    : readBook(bytes, options);
  const sheets = book.SheetNames.slice(0, limits.sheets).map((name) => {
    const { sheet, addRow } = collectSheet(name);
    const rows = (book.Sheets[name]!["!data"] ?? []) as Rows;
    writeNumbers(rows, Boolean(book.Workbook?.WBProps?.date1904));
    for (const [index, row] of rows.entries()) {
      const texts = Array.from(row ?? [], (cell) => cell && utils.format_cell(cell));
      addRow(texts, { number: index + 1 });
    }
    return sheet;
  });
  return sheetsMarkup(title, sheets, book.SheetNames.length);
}

/** For who reads that one, with its notes and hidden rows. Results stand for their formulas: these programs have calculated. */
export function inNewFormat(bytes: Uint8Array): Uint8Array {
  const book = readBook(bytes, { cellStyles: true, cellFormula: false });
  for (const [index, places] of struckCells(bytes).entries()) {
    const sheet = book.Sheets[book.SheetNames[index]!] ?? {};
    for (const place of places) {
      const cell = sheet[place] as CellObject | undefined;
      writeNumbers([[cell]], Boolean(book.Workbook?.WBProps?.date1904));
      const text = cell && utils.format_cell(cell);
      // The library writes no fonts.
      if (text) sheet[place] = { t: "s", v: withChanges(changeMarks.struck!.slice(0, 2).join(text)) };
    }
  }
  return write(book, { type: "buffer", bookType: "xlsx" }) as Buffer;
}

/** From the first row and column on, whether something stands there or not. */
type Rows = readonly (readonly (CellObject | undefined)[] | undefined)[];

/** As they are in China. What is below zero may be told by its colour alone, which is not shown here. */
function writeNumbers(rows: Rows, isFrom1904: boolean): void {
  for (const cell of rows.flat()) {
    if (cell?.t !== "n" || typeof cell.v !== "number") continue;
    const format = String(cell.z ?? "General");
    cell.w = numberText(american.get(format) ?? format, cell.v, isFrom1904) ?? cell.w;
    if (cell.v < 0 && cell.w && /\d/.test(cell.w) && !/[-(（−]/.test(cell.w)) cell.w = `-${cell.w}`;
  }
}
