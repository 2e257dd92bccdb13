/*
 * Checks the text written for selected areas of one small sheet with a hidden row and a hidden
 * column.
 */
import type { Worksheet, XlsxWorkbook } from "@silurus/ooxml/xlsx";
import { expect, test } from "vitest";
import { writtenCells } from "./sheet-cells";

const workbook = { cellText: (_, { value }) => (value.type === "text" ? value.text : "") } as XlsxWorkbook;
const row = (index: number, texts: string[], hidden = false) => ({
  index,
  hidden,
  height: null,
  cells: texts.map((text, column) => ({ row: index, col: column + 1, value: { type: "text", text } })),
});
const sheet = {
  colWidths: {},
  colHidden: { 2: true },
  rows: [row(1, ["品名", "成本", "备注"]), row(2, ["秘密"], true), row(4, ["", "1", '两行\n"文字"']), row(5, ["水泵"])],
} as unknown as Worksheet;

test("what is copied from a sheet is what it shows, with its empty rows and cells", () => {
  const written = (areas: Parameters<typeof writtenCells>[2]) => writtenCells(workbook, sheet, areas);
  // Hidden row 2 leaves no line, but row 3, which the sheet does not list, leaves an empty one. In
  // row 4 the tab stands for the empty first cell; hidden column 2 adds none.
  expect(written([{ kind: "sheet" }])).toBe('品名\t备注\n\n\t"两行\n""文字"""\n水泵');
  // Row 4 has nothing in column 1, yet keeps its line.
  expect(written([{ kind: "cells", top: 4, bottom: 5, left: 1, right: 1 }])).toBe("\n水泵");
  expect(written([{ kind: "rows", firstRow: 1, lastRow: 1 }])).toBe("品名\t备注");
  expect(written([{ kind: "cells", top: 3, bottom: 3, left: 1, right: 9 }])).toBe("");
});
