/*
 * Runs small workbooks through writeChineseFormats and reads back the format that cell B1 ends up
 * with. The checks don't rely on fixed style numbers: they go from the cell to its look, and from
 * there to the format code. The row with -5 expects the code to stay as it was.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { hasChineseFormats, writeChineseFormats } from "./chinese-formats";

test.each([
  ["[DBNum2][$-804]General&quot;元整&quot;", 386500, '"叁拾捌万陆仟伍佰""元整"'],
  ["[DBNum2]General", 100_200_030.5, '"壹亿零贰拾万零叁拾.伍"'],
  ["[DBNum2]General", 10_000_000_001, '"壹佰亿零壹"'],
  ["[DBNum1]General;@", 0, '"〇"'],
  ["yyyy/m/d aaaa", 45413, 'yyyy/m/d "星期三"'],
  ["[$-804]aaa;@", 45417.5, '[$-804]"日"'],
  ["[DBNum2]General", -5, "[DBNum2]General"],
])("%s writes %d as in Excel", (code, value, expected) => {
  // B1 uses the second look, which has a child element, while the first closes itself. Both forms
  // have to be counted for the style numbers to agree.
  const parts = {
    "xl/styles.xml": `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="${code}"/></numFmts>
      <cellXfs><xf numFmtId="0"/><xf numFmtId="164" fontId="2"><alignment/></xf></cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<c r="A1" s="0"><v>1</v></c><c r="B1" s="1"><v>${value}</v></c>`,
  };
  const workbook = zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
  expect(hasChineseFormats(workbook)).toBe(true);

  const made = unzipSync(writeChineseFormats(workbook));
  const style = Number(/r="B1" s="(\d+)"/.exec(strFromU8(made["xl/worksheets/sheet1.xml"]!))![1]);
  const styles = strFromU8(made["xl/styles.xml"]!);
  const look = [...styles.matchAll(/<xf numFmtId="(\d+)"/g)][style]![1];
  const format = new RegExp(`numFmtId="${look}" formatCode="([^"]*)"`).exec(styles)![1]!;
  expect(format.replaceAll("&quot;", '"')).toBe(expected);
});
