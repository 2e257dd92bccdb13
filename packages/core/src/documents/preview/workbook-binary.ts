/** Workbooks of every older and rarer format, through one library. */
import { read, set_cptable, utils } from "@e965/xlsx";
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs";
import { collectSheet, limits, sheetsMarkup } from "./sheets-markup";

set_cptable(codePages);

export function workbookMarkup(bytes: Uint8Array, title: string): string {
  const book = read(bytes, { type: "buffer", dense: true, cellHTML: false, sheetRows: limits.rows * 2 });
  const sheets = book.SheetNames.slice(0, limits.sheets).map((name) => {
    const { sheet, addRow } = collectSheet(name);
    const rows = utils.sheet_to_json<string[]>(book.Sheets[name]!, { header: 1, raw: false, defval: "" });
    for (const row of rows) addRow(row);
    return sheet;
  });
  return sheetsMarkup(title, sheets, book.SheetNames.length);
}
