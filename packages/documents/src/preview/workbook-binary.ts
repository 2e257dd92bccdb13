/** Workbooks of every older and rarer format, through one library. */
import { read, set_cptable, utils, write, type CellObject, type WorkSheet } from "@e965/xlsx";
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import { numberText } from "@riziro/shared/workbooks";
import { collectSheet, limits, sheetsMarkup } from "./sheets-markup";

set_cptable(codePages);

export function workbookMarkup(bytes: Uint8Array, title: string): string {
  const options = { dense: true, cellHTML: false, cellNF: true, sheetRows: limits.rows * 2 };
  // Some programs write lines of text under the name of a workbook. Long numbers in them are no amounts: they stay text.
  const book = encodingOfText(bytes)
    ? read(decodePlainText(bytes), { ...options, type: "string", raw: true })
    : read(bytes, { ...options, type: "buffer" });
  const sheets = book.SheetNames.slice(0, limits.sheets).map((name) => {
    const { sheet, addRow } = collectSheet(name);
    writeNumbers(book.Sheets[name]!, Boolean(book.Workbook?.WBProps?.date1904));
    const rows = utils.sheet_to_json<string[]>(book.Sheets[name]!, { header: 1, raw: false, defval: "" });
    for (const row of rows) addRow(row);
    return sheet;
  });
  return sheetsMarkup(title, sheets, book.SheetNames.length);
}

/** For who reads that one, with its notes and hidden rows. Results stand for their formulas: these programs have calculated. */
export const inNewFormat = (bytes: Uint8Array): Uint8Array =>
  write(read(bytes, { type: "buffer", cellNF: true, cellStyles: true, cellFormula: false }), {
    type: "buffer",
    bookType: "xlsx",
  }) as Buffer;

/** As they are in China. What is below zero may be told by its colour alone, which is not shown here. */
function writeNumbers(sheet: WorkSheet, isFrom1904: boolean): void {
  for (const cell of ((sheet["!data"] ?? []) as (CellObject | undefined)[][]).flat()) {
    if (cell?.t !== "n" || typeof cell.v !== "number") continue;
    cell.w = numberText(String(cell.z ?? "General"), cell.v, isFrom1904) ?? cell.w;
    if (cell.v < 0 && cell.w && /\d/.test(cell.w) && !/[-(（−]/.test(cell.w)) cell.w = `-${cell.w}`;
  }
}
