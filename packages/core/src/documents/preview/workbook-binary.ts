/** Workbooks of every older and rarer format, through one library. */
import { read, set_cptable, utils } from "@e965/xlsx";
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import { collectSheet, limits, sheetsMarkup } from "./sheets-markup";

set_cptable(codePages);

export function workbookMarkup(bytes: Uint8Array, title: string): string {
  const options = { dense: true, cellHTML: false, sheetRows: limits.rows * 2 };
  // Some programs write lines of text under the name of a workbook. Long numbers in them are no amounts: they stay text.
  const book = encodingOfText(bytes)
    ? read(decodePlainText(bytes), { ...options, type: "string", raw: true })
    : read(bytes, { ...options, type: "buffer" });
  const sheets = book.SheetNames.slice(0, limits.sheets).map((name) => {
    const { sheet, addRow } = collectSheet(name);
    const rows = utils.sheet_to_json<string[]>(book.Sheets[name]!, { header: 1, raw: false, defval: "" });
    for (const row of rows) addRow(row);
    return sheet;
  });
  return sheetsMarkup(title, sheets, book.SheetNames.length);
}
