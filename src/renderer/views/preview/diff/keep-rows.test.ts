// @vitest-environment node
import { DiffModel, parseDiffFromFile, RowSource } from "@pierre/diffs";
import { expect, test } from "vitest";
import "./keep-rows";

// The getter builds a new object at each read, as the last assertion confirms. Equal results from
// `source` therefore show that the first row was kept, on both sides.
test("a row that is unpacked with each look at it stays the same row for the view", () => {
  const unpacked = () => ({ type: "element", tagName: "div", properties: {}, children: [] }) as const;
  // Defining index 0 also gives the array a length of 1.
  const rows = Object.defineProperty([], 0, { get: unpacked });
  const model = DiffModel.fromDiff(parseDiffFromFile({ name: "a", contents: "1" }, { name: "a", contents: "2" }));
  const source = new RowSource({ deletionRows: rows, additionRows: rows, additionLines: ["2"] });
  expect(source.deletionRow(model, 0)).toBe(source.deletionRow(model, 0));
  expect(source.additionRow(model, 0)).toBe(source.additionRow(model, 0));
  expect(rows[0]).not.toBe(rows[0]);
});
