/*
 * Builds runs on a small grid and checks what blocksOf, runsAt and writtenText make of them. Line
 * and column numbers become coordinates, so the expected tabs and line ends follow from distances.
 * A page is an array of runs, and runsAt answers with indexes into it.
 */
import { expect, test } from "vitest";
import { blocksOf, runsAt, writtenText, type DrawnRun } from "./drawn-blocks";

/** Letters are ten wide, and a line has room for ten of them. */
const run = (block: string, line: number, from: number, text: string, more?: Partial<DrawnRun>): DrawnRun => ({
  text,
  block,
  place: { left: from * 10, top: line * 15, width: text.length * 10, letter: 10 },
  ...more,
});
const cell = (row: number, column: number, text: string) =>
  run(`格 ${row} ${column}`, row, column * 5, text, { cell: { row: String(row), column } });

test("a paragraph is one text over lines, bold letters and pages, and each header stays apart", () => {
  const header = run("页眉", 0, 0, "合同", { isAside: true });
  const first = [
    header,
    run("一", 1, 0, "甲方应当在十日内支付"),
    run("一", 2, 0, "服务"),
    run("一", 2, 2, "费并且通知乙方的"),
    null,
  ];
  const blocks = blocksOf([first, [header, run("一", 1, 0, "经办人。"), run("二", 2, 0, "完")]]);
  expect(blocks.map(({ text }) => text)).toEqual([
    "合同",
    "甲方应当在十日内支付服务费并且通知乙方的经办人。",
    "合同",
    "完",
  ]);
  // The first line fills 0 to 10 and 服务 10 to 12, so 10 to 13 takes run 2 whole and one letter of
  // run 3. The header is run 0.
  expect(runsAt(blocks[1]!, 10, 13)).toEqual([
    { page: 0, run: 2, from: 0, to: 2 },
    { page: 0, run: 3, from: 0, to: 1 },
  ]);
  expect(runsAt(blocks[1]!, 19, 22).map(({ page }) => page)).toEqual([0, 1]);
  expect(writtenText(blocks)).toBe("甲方应当在十日内支付服务费并且通知乙方的经办人。\n完");
});

test("tabs and ends of lines that were written are there again", () => {
  // 地址： ends at 30 and 北京 starts at 60, which is wide enough for a tab. That line ends at 80; two
  // more letters would just have fitted into 100, so its end was written.
  const address = [run("一", 1, 0, "地址："), run("一", 1, 6, "北京"), run("一", 2, 0, "电话：一二三四五六七")];
  expect(writtenText(blocksOf([address]))).toBe("地址：\t北京\n电话：一二三四五六七");
});

test("a table is pasted as one: rows, empty cells, and its heading once", () => {
  const heading = [cell(0, 0, "品名"), cell(0, 1, "数量"), cell(0, 2, "备注")];
  const pages = [
    [...heading, cell(1, 0, "水泵"), cell(1, 2, "含税")],
    [...heading, cell(2, 1, "3")],
  ];
  expect(writtenText(blocksOf(pages))).toBe("品名\t数量\t备注\n水泵\t\t含税\n\t3");
});
