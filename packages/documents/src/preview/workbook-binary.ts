/** Workbooks of every older and rarer format, through one library. */
import { read, set_cptable, SSF, utils, write, type CellObject, type WorkSheet } from "@e965/xlsx";
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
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
    mendNumbers(book.Sheets[name]!);
    const rows = utils.sheet_to_json<string[]>(book.Sheets[name]!, { header: 1, raw: false, defval: "" });
    for (const row of rows) addRow(row);
    return sheet;
  });
  return sheetsMarkup(title, sheets, book.SheetNames.length);
}

/** For who reads that one, with its formulas, notes and hidden rows. */
export const inNewFormat = (bytes: Uint8Array): Uint8Array =>
  write(read(bytes, { type: "buffer", cellNF: true, cellStyles: true }), {
    type: "buffer",
    bookType: "xlsx",
  }) as Buffer;

/**
 * What is below zero may be told by its colour alone, which is not shown here. And Chinese accounts count by 万 with a
 * point of their own: 0!.0,"万" makes 12.3 of 123 thousand.
 */
function mendNumbers(sheet: WorkSheet): void {
  for (const cell of ((sheet["!data"] ?? []) as (CellObject | undefined)[][]).flat()) {
    if (cell?.t !== "n" || typeof cell.v !== "number") continue;
    const form = String(cell.z ?? "");
    const places = /(?<!\\)[!\\]\.(0+)/.exec(form)?.[1]?.length;
    if (places) {
      const digits = SSF.format(form.replace(/[!\\]\./g, ""), cell.v) as string;
      cell.w = digits.replace(new RegExp(`(\\d{${places}})(?!\\d)`), ".$1");
    }
    if (cell.v < 0 && cell.w && /\d/.test(cell.w) && !/[-(（−]/.test(cell.w)) cell.w = `-${cell.w}`;
  }
}
