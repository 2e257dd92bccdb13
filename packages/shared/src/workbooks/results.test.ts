/*
 * Builds the XML of a small workbook in memory, has missingAnswers work out the formulas on its
 * second sheet, and compares the outcome cell by cell. The first sheet is the same for every test;
 * answersTo adds the second from the cells it is given. A plain value is a result, "=" with the
 * formula means that none was found, and "=stored" that there is no entry for the cell.
 */
import { expect, test } from "vitest";
import { Fault, cellNumber } from ".";
import { missingAnswers } from "./results";
import { encoded } from "./xml";

const people = ["王芳", "李雷", "韩梅", "张伟"];
/**
 * One department and one amount occur twice, so that counting, ranking and looking up meet
 * duplicates.
 */
const parts = ["销售部", "财务部", "销售二部", "销售部"];
const pay = [20_000, 8500.5, 36_000, 8500.5];
/**
 * Data starts in row 2. The days are 31 apart from 46027, which is 2026-1-5, so just one of them
 * falls in February.
 */
const rows = people.map(
  (name, index) => `<row r="${index + 2}"><c r="A${index + 2}" t="inlineStr"><is><t>${name}</t></is></c>
    <c r="B${index + 2}" t="s"><v>${index}</v></c><c r="C${index + 2}"><v>${pay[index]}</v></c>
    <c r="D${index + 2}"><v>${46027 + index * 31}</v></c></row>`,
);

type Cell = readonly [formula: string, stored?: string, attributes?: string];

/** What stands in the first column of another sheet. */
function answersTo(cells: readonly Cell[], others: Record<string, string> = {}): (string | number | boolean)[] {
  // The attributes follow the name of the tag directly and must bring their own leading space.
  const written = cells.map(
    ([formula, stored = "", attributes = ""], row) =>
      `<c r="A${row + 1}"><f${attributes}>${encoded(formula)}</f><v>${stored}</v></c>`,
  );
  // One target is relative and the other starts at the root; both have to lead to xl/worksheets.
  // The bù in rPh tells the pronunciation and must not become part of the text.
  const files: Record<string, string> = {
    "xl/workbook.xml": `<sheets><sheet name="工资 表" r:id="r1"/><sheet name="汇总" r:id="r2"/></sheets>
      <definedNames><definedName name="税率">0.1</definedName></definedNames>`,
    "xl/_rels/workbook.xml.rels": `<Relationship Id="r1" Target="worksheets/sheet1.xml"/>
      <Relationship Target="/xl/worksheets/sheet2.xml" Id="r2"/>`,
    "xl/sharedStrings.xml": parts.map((part) => `<si><t>${part}</t><rPh sb="0"><t>bù</t></rPh></si>`).join(""),
    "xl/worksheets/sheet1.xml": rows.join(""),
    "xl/worksheets/sheet2.xml": written.join(""),
    ...others,
  };
  // A file that is not there reads as empty text.
  const answers = missingAnswers((name) => files[name] ?? "")?.get("xl/worksheets/sheet2.xml");
  return cells.map((_, row) => {
    const { result, formula } = answers?.get(cellNumber(row + 1, 1)) ?? { formula: "stored" };
    return result instanceof Fault ? result.message : (result ?? `=${formula}`);
  });
}

// In the first row 15,000 is taxed as 450, 1290 and 1590, and the largest counts. "=" alone
// expects no result, as for SUM(A1:A2), which stands in A1 itself.
test.each([
  // What people are paid and taxed
  ["ROUND(MAX((S!C2-5000)*{0.03,0.1,0.2}-{0,210,1410},0),2)", 1590],
  ["LOOKUP(S!C4,{0,10000,30000},{0.03,0.1,0.25})", 0.25],
  ["SUM(S!C2:C5)*税率", 7300.1],
  ['SUMIFS(S!C:C,S!B:B,"销售*",S!C:C,">=10000")', 56000],
  ['SUM(COUNTIF(S!B2:B5,{"销售部","财务部"}))', 3],
  ["SUMPRODUCT(1/COUNTIF(S!B2:B5,S!B2:B5))", 3],
  ['SUMPRODUCT((S!B2:B5="销售部")*S!C2:C5)', 28500.5],
  ["SUMPRODUCT((MONTH(S!D2:D5)=2)*1)", 1],
  ["RANK(S!C3,S!C2:C5)", 3],
  ["SUBTOTAL(9,S!C2:C5)", 73001],
  // Looking up
  ['VLOOKUP("李雷",S!A2:C5,3,FALSE)', 8500.5],
  ['VLOOKUP("财务部",IF({1,0},S!B2:B5,S!A2:A5),2,0)', "李雷"],
  ['LOOKUP(1,0/(S!B2:B5="销售部"),S!A2:A5)', "张伟"],
  ["INDEX(S!A:A,MATCH(MAX(S!C:C),S!C:C,0))", "韩梅"],
  ["SUM(OFFSET(S!C1,1,0,2))+SUM(S!C2:INDEX(S!C:C,3))", 57001],
  // Words, days and times
  ['TEXT(INT(S!C2),"[DBNum2]")&"元整"', "贰万元整"],
  ['TEXT(RIGHT(FIXED(S!C3),2),"[DBNum2]0角0分")', "伍角零分"],
  ['DATE(MID("110101199003071234",7,4),"03","07")', 32939],
  ['DATEDIF(S!D2,DATE(2026,12,30),"M")&TEXT(S!D2,"yyyy年m月d日")', "112026年1月5日"],
  ["EDATE(DATE(2026,1,31),1)", 46081],
  ["NETWORKDAYS(DATE(2026,10,1),DATE(2026,10,31),S!D2:D5)", 22],
  ['ROUND((TIME(18,5,0)-"8:45")*24,2)', 9.33],
  ['COUNTIFS(S!D:D,">=2026-2-1",S!D:D,"<2026-3-1")', 1],
  // Numbers
  ["ROUND(1.005,2)+ROUND(-2.5,0)", -1.99],
  ["ROUND(PMT(0.049/12,360,-1000000),2)", 5307.27],
  ["-2^2+10%", 4.1],
  ["0.1+0.2=0.3", true],
  ["1/0", "#DIV/0!"],
  ['IFERROR(VLOOKUP("无",S!A:C,3,0),"查无此人")', "查无此人"],
  ['IF(S!E2="","空的","有")', "空的"],
  // Better none than a wrong one
  ['SUM((S!B2:B5="销售部")*S!C2:C5)', "="],
  ["IFERROR(WEBSERVICE(1),0)", "="],
  ['LOOKUP("李",S!A2:A5)', "="],
  ["INT(4.35*100)", "="],
  ["[1]账!A1+1", "="],
  ["SUM(A1:A2)", "="],
])("%s is %s", (formula, result) => {
  // S! is short for the first sheet, whose name has a blank and therefore needs quotes.
  const source = formula.replaceAll("S!", "'工资 表'!");
  expect(answersTo([[source]])).toEqual([result === "=" ? `=${source}` : result]);
});

test("formulas may need each other, share one text or fill several cells", () => {
  // The shared text A3*2 belongs to A2 and becomes A4*2 one row down. From 20,000 the array puts
  // 40,000 in A4, and the cells above follow with 80,000, 160,000 and 160,001.
  expect(
    answersTo([
      ["A2+1"],
      ["A3*2", "", ' t="shared" ref="A2:A3" si="0"'],
      ["", "", ' t="shared" si="0"'],
      ["'工资 表'!C2:C3*2", "", ' t="array" ref="A4:A5"'],
      ["", "", ""],
    ]).slice(0, 4),
  ).toEqual([160_001, 160_000, 80_000, 40_000]);
});

const chain = { "xl/calcChain.xml": "<calcChain/>" };
// X() cannot be calculated, so its stored number stands or falls with its neighbour. With 1+1
// stored as 2 it is kept; stored as 3 it is dropped. Zeros everywhere prove nothing, while TODAY()
// may differ without casting doubt.
test.each([
  ["stays where a program has calculated", [["1+1", "7"]], chain, ["=stored"]],
  ["is replaced behind a change", [["1+1", "7"]], {}, [2]],
  [
    "stays for what is not known here",
    [
      ["1+1", "2"],
      ["X()", "0"],
    ],
    {},
    [2, 0],
  ],
  [
    "is doubtful when another is no longer true",
    [
      ["1+1", "3"],
      ["X()", "5"],
    ],
    {},
    [2, "=X()"],
  ],
  [
    "is none when it is 0 everywhere",
    [
      ["1-1", "0"],
      ["X()", "0"],
    ],
    {},
    [0, "=X()"],
  ],
  [
    "may be of another day",
    [
      ["TODAY()", "9"],
      ["X()", "5"],
    ],
    {},
    [expect.any(Number), 5],
  ],
] as [string, Cell[], Record<string, string>, unknown[]][])("a stored result %s", (_, cells, others, results) =>
  expect(answersTo(cells, others)).toEqual(results),
);
