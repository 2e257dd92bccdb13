import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { fillResults } from "./fill-results";

const column = (letter: string, values: readonly (string | number)[]) =>
  values.map((value, row) =>
    typeof value === "number"
      ? `<c r="${letter}${row + 2}"><v>${value}</v></c>`
      : `<c r="${letter}${row + 2}" t="inlineStr"><is><t>${value}</t></is></c>`,
  );
const departments = column("B", ["销售", "财务", "销售二部", "销售"]);
const amounts = column("C", [0, 100.5, 201, 301.5]);
const days = column("A", [46027, 46028, 46029, 46030]);
const rows = days.map((day, row) => `<row r="${row + 2}">${day}${departments[row]}${amounts[row]}</row>`);

/** As libraries write it: an empty result for each formula. */
function workbookWith(formulas: readonly string[], stored = "", note = ""): Uint8Array {
  const written = formulas.map((formula, row) => {
    const text = formula.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
    return `<row r="${row + 1}"><c r="A${row + 1}" s="0"><f>${text}</f><v>${stored}</v></c></row>`;
  });
  const parts = {
    "xl/workbook.xml": `<workbook><sheets><sheet name="表 一" r:id="r1"/><sheet name="汇总" r:id="r2"/></sheets>${note}</workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/>
      <Relationship Target="/xl/worksheets/sheet2.xml" Id="r2"/></Relationships>`,
    "xl/worksheets/sheet1.xml": `<worksheet><cols/><sheetData>${rows.join("")}</sheetData></worksheet>`,
    "xl/worksheets/sheet2.xml": `<worksheet><sheetData>${written.join("")}</sheetData></worksheet>`,
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
}

function resultsIn(workbook: Uint8Array): string[] {
  const sheet = strFromU8(unzipSync(fillResults(workbook)!)["xl/worksheets/sheet2.xml"]!);
  return [...sheet.matchAll(/<v>(.*?)<\/v>/g)].map(([, result]) => result!);
}

test.each([
  ["SUM('表 一'!C2:C5)*2", "1206"],
  ["A2+1", "8", "7"],
  ['IF(\'表 一\'!E2="","空的","有")', "空的"],
  ["SUMIFS('表 一'!C:C,'表 一'!B:B,\"销售*\",'表 一'!C:C,\">=100\")", "502.5"],
  ["COUNTIF('表 一'!B2:B5,\"销售\")", "2"],
  ['MAXIFS(A2:A3,A2:A3,"<0")', "-1", "-2", "-1"],
  ['MINIFS(A2:A3,A2:A3,">0")', "0", "-2", "-1"],
  ["VLOOKUP(\"财务\",'表 一'!B2:C5,2,FALSE)", "100.5"],
  ["INDEX('表 一'!C2:C5,MATCH(\"销售二部\",'表 一'!B2:B5,0))", "201"],
  ['TEXT(\'表 一\'!A2,"yyyy年m月d日")&amp;"止"'.replace("&amp;", "&"), "2026年1月5日止"],
  ["1/0", "#DIV/0!"],
  ['IFERROR(1/0,"<无>")', "&lt;无&gt;"],
  ["RANK('表 一'!C3,'表 一'!C2:C5)", "3"],
  ["MEDIAN('表 一'!B2:C5)", "150.75"],
  ["SUMPRODUCT('表 一'!B2:B5,'表 一'!C2:C5)+ROUND(1.005,2)", "1.01"],
  ["IF('表 一'!E2,1,IF('表 一'!C2,2,3))", "3"],
  ["EDATE(DATE(2026,1,31),1)", "46081"],
  // Better than a wrong one.
  ["SUMPRODUCT(('表 一'!B2:B5=\"销售\")*'表 一'!C2:C5)", "=SUMPRODUCT(('表 一'!B2:B5=\"销售\")*'表 一'!C2:C5)"],
  ["SUMPRODUCT(2*汇总!A2:A3)", "=SUMPRODUCT(2*汇总!A2:A3)", "2", "3"],
  ["SUM(A2:A3,A2)*2", "28", "SUM(A3)+1", "IF(A4>1,A4,0)+1", "3"],
  ["SUM(A2)", "=SUM(A2)", "A1"],
])("%s shows %s", (formula, result, ...others) =>
  expect(resultsIn(workbookWith([formula, ...others]))[0]).toBe(result),
);

test("what the writer has calculated stays, unless it asks for a new calculation", () => {
  const formulas = ["SUM('表 一'!C2:C5)", "LOOKUP(1,'表 一'!C2:C5)"];
  expect(fillResults(workbookWith(formulas, "0"))).toBeUndefined();
  expect(resultsIn(workbookWith(formulas, "0", '<calcPr calcId="1" fullCalcOnLoad="1"/>'))).toEqual([
    "603",
    "=LOOKUP(1,'表 一'!C2:C5)",
  ]);
  expect(resultsIn(workbookWith(formulas, "7", '<calcPr fullCalcOnLoad="1"/>'))).toEqual(["603", "7"]);
});
