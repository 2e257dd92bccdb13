/** The cells of a sheet as a reader sees them: hidden rows and columns are not there. */
import { asCell } from "../../find/as-cell";
import type { Worksheet, XlsxSelectionState, XlsxWorkbook } from "@silurus/ooxml/xlsx";

export interface ShownRow {
  readonly row: number;
  /** Those in which something stands. */
  readonly cells: readonly { readonly column: number; readonly text: string }[];
}

/**
 * A width of 0 hides a column as the flag does. One without an entry has no width to compare and
 * is shown.
 */
const hasColumn = ({ colHidden, colWidths }: Worksheet, column: number) =>
  !colHidden?.[column] && colWidths[column] !== 0;

const isShown = ({ hidden, height }: Worksheet["rows"][number]) => !hidden && height !== 0;

/**
 * A row that the sheet does not list counts as shown, so a remark on an otherwise empty row is
 * kept.
 */
export const hasCell = (worksheet: Worksheet, row: number, column: number): boolean =>
  hasColumn(worksheet, column) && worksheet.rows.every((one) => one.index !== row || isShown(one));

/**
 * A shown row stays in the list even when none of its cells has text, so callers must expect empty
 * cells.
 */
export function shownRows(workbook: XlsxWorkbook, worksheet: Worksheet): ShownRow[] {
  return worksheet.rows.filter(isShown).map(({ index: row, cells }) => ({
    row,
    cells: cells
      .filter(({ col }) => hasColumn(worksheet, col))
      .map((cell) => ({ column: cell.col, text: workbook.cellText(worksheet, cell) }))
      .filter(({ text }) => text !== ""),
  }));
}

type Area = XlsxSelectionState["areas"][number];

/**
 * First and last row, both included. Whole sheets and whole columns have no last row, so the end
 * may only be compared with, never counted up to.
 */
const rowsOf = (area: Area): [number, number] => {
  if (area.kind === "rows") return [area.firstRow, area.lastRow];
  return area.kind === "cells" ? [area.top, area.bottom] : [1, Infinity];
};
const columnsOf = (area: Area): [number, number] => {
  if (area.kind === "columns") return [area.firstColumn, area.lastColumn];
  return area.kind === "cells" ? [area.left, area.right] : [1, Infinity];
};

/** Rows as lines, with tabs between their cells, as spreadsheets take them. Empty when nothing stands there. */
export function writtenCells(workbook: XlsxWorkbook, worksheet: Worksheet, areas: readonly Area[]): string {
  const shown = shownRows(workbook, worksheet);
  // Only rows that are listed and hidden. A number missing from the sheet's rows is not in here,
  // and so gets an empty line below.
  const hiddenRows = new Set(worksheet.rows.filter((row) => !isShown(row)).map(({ index }) => index));
  const lines: string[] = [];
  for (const area of areas) {
    const [firstRow, lastRow] = rowsOf(area);
    const [firstColumn, lastColumn] = columnsOf(area);
    let row = firstRow;
    for (const { row: next, cells } of shown) {
      const its = cells.filter(({ column }) => column >= firstColumn && column <= lastColumn);
      if (next < row || next > lastRow || its.length === 0) continue;
      // Makes up for the rows passed over since the last line, which needs the shown rows in
      // rising order. Nothing is added after the last row with text, so an endless area still
      // ends.
      for (; row < next; row++) if (!hiddenRows.has(row)) lines.push("");
      row += 1;
      let line = "";
      let column = firstColumn;
      for (const cell of its) {
        // The column stays on the cell just written, so its tab comes with the next cell. From
        // column 1 to 3 with 2 hidden, that is one tab.
        for (; column < cell.column; column++) if (hasColumn(worksheet, column)) line += "\t";
        line += asCell(cell.text);
      }
      lines.push(line);
    }
  }
  return lines.some((line) => line !== "") ? lines.join("\n") : "";
}
