/*
 * Builds tiny workbooks with one styled number in B1, sends them through writeFormats and checks
 * which format that cell ends up with. The expected format is found as a spreadsheet program would
 * find it: from the cell to its style, from there to the number of a format, and then to its code.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { writeFormats } from "./drawn-formats";

const made = (style: string, code: string | undefined, value: number) => {
  const parts = {
    "xl/styles.xml": `<styleSheet xmlns="x">${code ? `<numFmts count="1"><numFmt numFmtId="${style}" formatCode="${code}"/></numFmts>` : ""}
      <cellXfs><xf/><xf numFmtId="${style}" fontId="2"><alignment/></xf></cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<c r="A1" s="0"><v>1</v></c><c r="B1" s="1"><v>${value}</v></c>`,
  };
  return writeFormats(zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]))));
};

// The first three come back as finished text in quotes, made for this one value: 0.6 of a day is
// 14.4 hours, so 14:24. The others stay formats that still take the number.
test.each([
  ["164", "[DBNum2][$-804]General&quot;元整&quot;", 386500, '"叁拾捌万陆仟伍佰元整"'],
  ["164", "yyyy/m/d aaaa", 45413, '"2024/5/1 星期三"'],
  ["164", "h&quot;时&quot;mm&quot;分&quot;", 0.6, '"14时24分"'],
  ["164", "0!.0,&quot;万!&quot;", 123456, '0\\.0,"万!"'],
  ["27", undefined, 46386, 'yyyy"年"m"月"'],
  ["58", undefined, 46386, 'm"月"d"日"'],
])("format %s %s shows %d as %s", (style, code, value, expected) => {
  const parts = unzipSync(made(style, code, value)!);
  const [, look] = / s="(\d+)"><v>/.exec(strFromU8(parts["xl/worksheets/sheet1.xml"]!).split("B1")[1]!)!;
  const styles = strFromU8(parts["xl/styles.xml"]!);
  const number = [...styles.matchAll(/<xf(?: numFmtId="(\d+)")?/g)][Number(look)]![1];
  const format = new RegExp(`numFmtId="${number}" formatCode="([^"]*)"`).exec(styles)![1]!;
  // Finished text is written three times, for positive, negative and zero, so the first section is
  // enough.
  expect(format.replaceAll("&quot;", '"').split(";")[0]).toBe(expected);
});

test("what the library draws as it should stays as it is", () => {
  expect(made("164", "#,##0.00;[Red]-#,##0.00", 5)).toBeUndefined();
  expect(made("4", undefined, 5)).toBeUndefined();
});
