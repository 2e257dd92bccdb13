/** What stands on a sheet beside the texts of its cells: remarks, which open where somebody points, and text boxes. */
import type { ShapeAnchor, Worksheet, XlsxComment, XlsxWorkbook } from "@silurus/ooxml/xlsx";
import { columnOf } from "@riziro/shared/workbooks";
import { hasCell, type ShownRow } from "./sheet-cells";

/** As if it were a row with one cell: the one where it begins. */
export interface OverCells extends ShownRow {
  /** Of a text box, which reaches over several cells. A remark belongs to one. */
  readonly box?: ShapeAnchor;
}

export async function readOverCells(workbook: XlsxWorkbook, sheet: number, worksheet: Worksheet): Promise<OverCells[]> {
  const remarks = (await workbook.getComments(sheet)).flatMap((comment) => remarkOf(worksheet, comment));
  return [...remarks, ...(worksheet.shapeGroups ?? []).flatMap(textBoxOf)];
}

function remarkOf(worksheet: Worksheet, { cellRef, rootText, text, replies = [] }: XlsxComment): OverCells[] {
  const [, letters = "", number] = /^([A-Z]+)(\d+)$/.exec(cellRef) ?? [];
  const [row, column] = [Number(number), columnOf(letters)];
  const messages = [rootText ?? text, ...replies.map((reply) => reply.text)];
  return letters && hasCell(worksheet, row, column) ? [{ row, cells: [{ column, text: messages.join("\n\n") }] }] : [];
}

function textBoxOf(box: ShapeAnchor): OverCells[] {
  const paragraphs = box.shapes.flatMap(({ text }) => text?.paragraphs ?? []);
  const lines = paragraphs.map(({ runs }) => runs.map((run) => (run.type === "text" ? run.text : "\n")).join(""));
  const text = lines.join("\n").trim();
  return text ? [{ row: box.fromRow + 1, cells: [{ column: box.fromCol + 1, text }], box }] : [];
}
