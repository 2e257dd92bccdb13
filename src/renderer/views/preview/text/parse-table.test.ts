import { expect, test } from "vitest";
import { parseTable } from "./parse-table";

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
  ["", ",", []],
])("%j", (text, separator, rows) => {
  expect(parseTable(text, separator)).toEqual(rows);
});
