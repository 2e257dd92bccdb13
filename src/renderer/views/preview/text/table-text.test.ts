/*
 * Runs a real finder over a table of 3000 rows, with recorded callbacks in place of a view, and
 * checks the counts, the cells it leads to and the marks in a single cell.
 */
import { expect, test } from "vitest";
import { finderIn } from "../find/view-text";
import { readTable } from "./parse-table";
import { createTableText, placesInCell, type FoundInTable } from "./table-text";

const plain = { caseSensitive: false, wholeWord: false, regex: false };

test("all rows of a table are searched, cell by cell, and the search goes on from the row in sight", async () => {
  const rows = Array.from({ length: 3000 }, (_, row) => `员工${row},${row % 2 ? "北京" : "上海"},"北京，二部"`);
  const table = readTable(rows.join("\n"), ",");
  let found: FoundInTable = { places: [], active: -1 };
  const led: number[][] = [];
  const text = createTableText(table, {
    show: (next) => (found = next),
    leadTo: (...place) => void led.push(place),
    firstRow: () => 2998,
  });
  const finder = finderIn(text);
  expect(await finder.find("员工2999", plain)).toBe(1);
  // These words stand side by side in even rows, but in two cells, and a match must not reach
  // across them.
  expect(await finder.find("上海北京", plain)).toBe(0);
  // The third cell matches in all 3000 rows, the second in the 1500 odd ones.
  expect(await finder.find("北京", plain)).toBe(4500);
  // Rows 0 to 2997 hold 2998 + 1499 = 4497 places, so the first one in row 2998 has index 4497.
  expect(await finder.step("next")).toBe(4497);
  await finder.step("next");
  expect(led).toEqual([
    [2998, 2],
    [2999, 1],
  ]);
  expect(placesInCell(table, found, 2999, 1)).toEqual([{ from: 0, to: 2, isActive: true }]);
  expect(placesInCell(table, found, 2999, 2)).toEqual([{ from: 0, to: 2, isActive: false }]);
});
