import { rtfToPlainText } from "../rtf-text";
import { escaped, textMarkup } from "./markup";

/** Stand in the text for what begins and ends a row, and what ends a cell. */
const [ROW, CELL, ROW_END] = ["\ue001", "\ue002", "\ue003"];
const marks = new Map([
  ["trowd", ROW],
  ["cell", CELL],
  ["row", ROW_END],
]);

/** The paragraphs and tables of the document. Empty when it has no words. */
export function rtfMarkup(source: string): string {
  const parts = rtfToPlainText(source, marks).split(ROW_END);
  let html = "";
  let rows = "";
  for (const part of parts) {
    const start = part.indexOf(ROW);
    const [before, row] = start < 0 ? [part, ""] : [part.slice(0, start), part.slice(start)];
    if (before.trim()) {
      html += tableOf(rows) + textMarkup(before);
      rows = "";
    }
    const cells = row.replaceAll(ROW, "").split(CELL).slice(0, -1);
    const cellMarkup = cells.map((cell) => `<td>${escaped(cell.trim()).replaceAll("\n", "<br>")}</td>`);
    if (cells.length > 0) rows += `<tr>${cellMarkup.join("")}</tr>`;
  }
  return html + tableOf(rows);
}

const tableOf = (rows: string) => rows && `<table>${rows}</table>`;
