/*
 * Gathers the rows of spreadsheets within fixed limits and turns them into an HTML preview or
 * plain text. A reader calls collectSheet once per sheet and feeds addRow in file order; the sheet
 * object it gets back fills up as rows arrive. Those objects then go to sheetsMarkup or
 * sheetsText, and the flags set while collecting decide which notices stand above the tables.
 */
import { columnName } from "@riziro/shared";
import { block, escaped } from "./markup";

export interface Sheet {
  name: string;
  /** Only rows with something in them, each up to its last cell with a text, and with its number in the file. */
  rows: { number: number; cells: string[] }[];
  isCutByRows: boolean;
  isCutByColumns: boolean;
}

export const limits = { sheets: 20, rows: 1000, columns: 100 };

/** Keeps what a preview shows of a sheet. */
export function collectSheet(name: string) {
  const sheet: Sheet = { name, rows: [], isCutByRows: false, isCutByColumns: false };
  let last = 0;
  return {
    sheet,
    addRow(cells: readonly (string | undefined)[], { number } = { number: last + 1 }): void {
      // Set before blank rows are dropped, so they still count: after row 5 an unnumbered row is
      // 6, even if row 5 was empty.
      last = number;
      // Array.from also visits holes in a sparse row, which map would leave as holes.
      const kept = Array.from(cells.slice(0, limits.columns), (cell) => cell ?? "");
      // Empty cells beyond the limit are no loss and raise no notice.
      if (cells.slice(limits.columns).some(Boolean)) sheet.isCutByColumns = true;
      while (kept.at(-1) === "") kept.pop();
      if (!kept.some((cell) => cell.trim())) return;
      // Blank rows have returned by now, so they neither use up the limit nor count as cut.
      if (sheet.rows.length < limits.rows) sheet.rows.push({ number, cells: kept });
      else sheet.isCutByRows = true;
    },
  };
}

/**
 * Draws all sheets it is given; sheetCount only decides the notice, so the caller has to do the
 * cutting.
 */
export function sheetsMarkup(title: string, sheets: readonly Sheet[], sheetCount: number): string {
  const notices = [
    sheetCount > limits.sheets && `仅显示前 ${limits.sheets} 个工作表`,
    sheets.some(({ isCutByRows }) => isCutByRows) && `每个工作表最多显示 ${limits.rows} 行`,
    sheets.some(({ isCutByColumns }) => isCutByColumns) && `每行最多显示 ${limits.columns} 列`,
  ].filter(Boolean);
  const sections = sheets.map(
    ({ name, rows }) => `<section class="office-sheet"><h3>${escaped(name)}</h3>${tableOf(rows)}</section>`,
  );
  return block(
    "office-preview office-preview-spreadsheet",
    block("office-preview-title", escaped(title)) +
      (notices.length > 0 ? block("office-preview-notice", notices.join("，")) : "") +
      sections.join(""),
  );
}

export const sheetsText = (sheets: readonly Sheet[]): string =>
  sheets
    .flatMap(({ name, rows }) => [`[${name}]`, ...rows.map(({ cells }) => cells.join("\t"))])
    .join("\n")
    .trim();

function tableOf(rows: Sheet["rows"]): string {
  if (rows.length === 0) return block("office-empty", "这个工作表没有可预览的数据");
  const width = Math.max(1, ...rows.map(({ cells }) => cells.length));
  const columns = Array.from({ length: width }, (_, column) => column);
  const head = columns.map((column) => `<th>${columnName(column)}</th>`).join("");
  const body = rows.map(
    ({ number, cells }) =>
      `<tr><th class="office-row-heading">${number}</th>${columns
        .map((column) => `<td>${escaped(cells[column] ?? "")}</td>`)
        .join("")}</tr>`,
  );
  return block(
    "office-table-wrap",
    `<table><thead><tr><th></th>${head}</tr></thead><tbody>${body.join("")}</tbody></table>`,
  );
}
