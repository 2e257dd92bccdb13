/*
 * Reads small tables with quotes, line breaks and empty cells, and compares each row, asked for by
 * its index, with what is expected.
 */
import { expect, test } from "vitest";
import { readTable } from "./parse-table";

test.each([
  [
    '姓名,城市\r\n张三,"上海, 浦东"\n',
    ",",
    [
      ["姓名", "城市"],
      ["张三", "上海, 浦东"],
    ],
  ],
  ['a\t"他说""好"""\tb', "\t", [["a", '他说"好"', "b"]]],
  ['"两\n行",1', ",", [["两\n行", "1"]]],
  ['5" pipe,,', ",", [['5" pipe', "", ""]]],
  ['5"" x,"a\n\n"\n\n""\n""""\nb', ",", [['5"" x', "a\n\n"], ['"'], ["b"]]],
  ["", ",", []],
])("%j", (text, separator, rows) => {
  const table = readTable(text, separator);
  expect(Array.from({ length: table.rowCount }, (_, index) => table.row(index))).toEqual(rows);
  // The 0 serves the empty text: without rows, `Math.max` alone would give -Infinity.
  expect(table.columnCount).toBe(Math.max(0, ...rows.map(({ length }) => length)));
});
