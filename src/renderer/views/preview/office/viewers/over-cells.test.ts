/*
 * Checks on one small sheet which remarks and text boxes are reported, and at which row and
 * column.
 */
import type { Worksheet, XlsxWorkbook } from "@silurus/ooxml/xlsx";
import { expect, test } from "vitest";
import { readOverCells } from "./over-cells";

test("remarks with their answers and text boxes are read where they stand, but for what is hidden", async () => {
  const remark = { text: "太贵\n李雷：同意", rootText: "太贵", replies: [{ text: "同意" }] };
  const workbook = {
    // Column 2 and row 3 are hidden below, so B2 and C3 drop out and C2 stays, as row 2, column 3.
    getComments: async () => ["C2", "B2", "C3"].map((cellRef) => ({ ...remark, cellRef })),
  } as unknown as XlsxWorkbook;
  const runs = (...texts: string[]) => ({ runs: texts.map((text) => ({ type: "text", text })) });
  // Counted from zero, so row 4 and column 1 come out as row 5 and column 2.
  const box = { fromRow: 4, fromCol: 1, shapes: [{}, { text: { paragraphs: [runs("含", "税"), runs("价格")] } }] };
  const sheet = {
    colWidths: {},
    colHidden: { 2: true },
    rows: [{ index: 3, hidden: true }],
    shapeGroups: [box, { ...box, shapes: [{}] }],
  } as unknown as Worksheet;
  expect(await readOverCells(workbook, 0, sheet)).toEqual([
    { row: 2, cells: [{ column: 3, text: "太贵\n\n同意" }] },
    { row: 5, cells: [{ column: 2, text: "含税\n价格" }], box },
  ]);
});
