/** What the Skills for Office documents do to a file, with scripts that need nothing but Python. */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findProgram } from "@riziro/desktop/processes";
import { strFromU8, unzipSync, zipSync } from "fflate";
import { afterAll, expect, test } from "vitest";
import { needs } from "../../../../tools/testing/needs";

/**
 * One folder serves all tests and is the working directory of the scripts, so file names are
 * passed without a path. Names such as 稿.docx and plan.json are used more than once, and each test
 * writes its own before it runs a script on them.
 */
const folder = mkdtempSync(join(tmpdir(), "office-scripts-"));
afterAll(() => rmSync(folder, { recursive: true }));

const given = findProgram("python3") ?? findProgram("python");
/**
 * The interpreter tells its own full path, because run starts it with an empty PATH, where neither
 * a bare name nor a launcher that searches the PATH would work.
 */
const python = given && execFileSync(given, ["-c", "import sys; print(sys.executable)"], { encoding: "utf8" }).trim();

/**
 * Tests that put a helper program into the folder call runWith with a PATH of their own instead.
 * PYTHONUTF8 makes Python use UTF-8 whatever the system's locale, which the Chinese texts need.
 */
function run(script: string, ...details: string[]) {
  // Without a path to LibreOffice, which would take its time to calculate.
  const env = { PATH: "", PYTHONUTF8: "1" };
  return runWith(env, script, ...details);
}

/**
 * spawnSync does not throw when a script fails, so the tests read status and stderr themselves.
 * The environment is replaced, not extended, and -B keeps Python from leaving bytecode beside the
 * shipped scripts.
 */
function runWith(env: NodeJS.ProcessEnv, script: string, ...details: string[]) {
  needs(python !== undefined, "Python");
  const program = join(import.meta.dirname, "../../../../shipped/default-skills", script);
  return spawnSync(python!, ["-B", program, ...details], { encoding: "utf8", env, cwd: folder });
}

type Parts = Record<string, string>;

/**
 * Strings are packed as UTF-8 and buffers as they are, which lets a part have another encoding.
 * The name comes back so that a call can stand among the arguments of run.
 */
function write(name: string, parts: Record<string, string | Buffer>): string {
  const packed = Object.entries(parts).map(([part, xml]) => [part, Buffer.from(xml as string)] as const);
  writeFileSync(join(folder, name), zipSync(Object.fromEntries(packed)));
  return name;
}

/**
 * Decodes each part as UTF-8, pictures and embedded files too, so those can be compared just when
 * they were written as text.
 */
function read(name: string): Parts {
  const parts = unzipSync(readFileSync(join(folder, name)));
  return Object.fromEntries(Object.entries(parts).map(([part, xml]) => [part, strFromU8(xml)]));
}

/**
 * There is one plan.json, and each call overwrites it: a plan has to be used before the next is
 * made.
 */
function plan(content: unknown): string {
  writeFileSync(join(folder, "plan.json"), JSON.stringify(content));
  return "plan.json";
}

/**
 * The keys become the relationship ids. Each Type ends in the kind of part but has a made-up base,
 * so a script cannot count on the full standard address.
 */
const relations = (targets: Record<string, [type: string, target: string]>) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${Object.entries(targets)
    .map(
      ([id, [type, target]]) => `<Relationship Id="${id}" Type="http://x/relationships/${type}" Target="${target}"/>`,
    )
    .join("")}</Relationships>`;
/**
 * The content type tells a document from a template, and some tests expect it to change on saving.
 * The default part name is that of no part in the packages.
 */
const types = (main: string, part = "main.xml") =>
  `<Types><Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.${main}.main+xml"/></Types>`;

/**
 * Each argument becomes a run of its own, so that a word can be split in the middle, as Word does.
 */
const paragraph = (...runs: string[]) => `<w:p>${runs.map((text) => `<w:r><w:t>${text}</w:t></w:r>`).join("")}</w:p>`;

test("formulas that were written between dollars become Word's own, and prices stay", () => {
  needs(process.platform !== "win32", "shell scripts");
  const formula = (name: string) => `<m:oMath><m:r>${name}</m:r></m:oMath>`;
  // The source holds three formulas, and the fake pandoc answers with three paragraphs in the same
  // order. The second has no formula in it, so that one stays as text, and the script reports it
  // and ends with status 1.
  const body = `<w:p>${formula("甲")}</w:p><w:p><w:r><w:t>不认识</w:t></w:r></w:p><w:p>${formula("乙")}</w:p>`;
  write("made.docx", { "word/document.xml": body });
  // It ignores its input and prints the prepared document. PATH holds just this folder, so cat
  // needs its full path.
  writeFileSync(join(folder, "pandoc"), "#!/bin/sh\nexec /bin/cat made.docx\n", { mode: 0o755 });
  const source = {
    "[Content_Types].xml": types("wordprocessingml.document"),
    "word/document.xml": `<w:document xmlns:w="w">${paragraph("由 $a&lt;b$，价 $5 和 $6，$\\x$")}${paragraph("$$c$$")}</w:document>`,
  };
  const script = "docx/scripts/formulas.py";
  const { status, stdout } = runWith({ PATH: folder, PYTHONUTF8: "1" }, script, write("稿.docx", source), "论文.docx");
  expect([status, stdout]).toEqual([1, "换成 Word 公式: 2 种\n没有转换: $\\x$\n"]);
  // The comparison is about structure, so the declarations of the formula namespace are taken out,
  // wherever they stand.
  const written = read("论文.docx")["word/document.xml"]!.replaceAll(/ xmlns:m="[^"]+"/g, "");
  const text = (words: string) => `<w:r><w:t xml:space="preserve">${words}</w:t></w:r>`;
  // One run becomes text, formula and text again. Single dollars give a formula within the line
  // and double ones a formula in an oMathPara, while $5 and $6 are left as prices.
  expect(written).toContain(
    `<w:p>${text("由 ")}${formula("甲")}${text("，价 $5 和 $6，$\\x$")}</w:p><w:p><m:oMathPara>${formula("乙")}</m:oMathPara></w:p>`,
  );
});

test("words of a contract are replaced in one pass, wherever they stand, and nothing else", () => {
  // Word stores a text box twice, once for readers that do not know the newer form, and both
  // copies must change alike.
  const box = paragraph("2023 年版");
  // A control with a data binding shows what the custom XML holds. The name has to change there as
  // well, or Word would bring back the old one.
  const control = `<w:sdt><w:sdtPr><w:dataBinding/></w:sdtPr><w:sdtContent>${paragraph("甲公司")}</w:sdtContent></w:sdt>`;
  const document = (body: string) => `<w:document xmlns:w="w" xmlns:mc="mc"><w:body>${body}</w:body></w:document>`;
  // Among the traps are a year split between two runs, a year in deleted text, one in a comment,
  // and a picture that must come through unchanged.
  const source = {
    "[Content_Types].xml": types("wordprocessingml.template"),
    "word/document.xml": document(
      `${paragraph("自 20", "23 年至 2024 年")}<w:p><mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback></w:p>${control}
       <w:p><w:del><w:r><w:delText>2023</w:delText></w:r></w:del></w:p>`,
    ),
    "word/footnotes.xml": document(paragraph("见 2023 年价目")),
    "word/comments.xml": document(paragraph("2023 年的？")),
    "customXml/item1.xml": "<x>甲公司</x>",
    "word/media/seal.png": "\x89PNG",
  };
  // The result of the first rule is the search word of the second. In one pass 2023 ends as 2024;
  // one rule after the other would make it 2025.
  const table = plan({ "2023": "2024", "2024": "2025", 甲公司: "乙 & 丙" });
  const { status, stdout } = run("docx/scripts/replace_text.py", write("模板.dotx", source), "合同.docx", table);
  expect(status).toBe(0);
  // Four places change but three are counted, as the two copies of the text box are one place to a
  // reader: the split year, the box and the footnote. The comment is mentioned, not changed.
  expect(stdout).toMatch(
    / 3 处 {2}2023 → 2024\n\s+自 【2023】 年至 2024 年\n[^→]+批注里也有，没有改动\n\s+1 处 {2}2024 → 2025/,
  );

  const made = read("合同.docx");
  const text = (part: string) => made[part]!.replaceAll(/<w:t>|<w:t xml:space="preserve">/g, "<w:t>");
  const spaced = (xml: string) => xml.replaceAll("2023 年版", "2024 年版").replace("甲公司", "乙 &amp; 丙");
  // The new word goes whole into the run where the old one began: "20" and "23 年至" become "2024"
  // and " 年至".
  expect(text("word/document.xml")).toBe(
    spaced(source["word/document.xml"].replace("自 20<", "自 2024<").replace("23 年至 2024 年", " 年至 2025 年")),
  );
  expect(text("word/footnotes.xml")).toContain("见 2024 年价目");
  expect(made["customXml/item1.xml"]).toBe("<x>乙 &amp; 丙</x>");
  // What was a template has to declare itself a document when it is saved as .docx.
  expect(made["[Content_Types].xml"]).toBe(types("wordprocessingml.document"));
  for (const part of ["word/comments.xml", "word/media/seal.png"] as const) expect(made[part]).toBe(source[part]);
});

test("a counter-offer marks only what it changes, also within what the other side proposes", () => {
  const bold = "<w:rPr><w:b/></w:rPr>";
  // The 60 is a proposal of the other side, so striking it out has to happen within their
  // insertion but under our name.
  const theirs = `<w:ins w:id="1" w:author="王芳">`;
  const body = (words: string) => `<w:document xmlns:w="w"><w:body><w:p>${words}</w:p></w:body></w:document>`;
  const source = {
    "[Content_Types].xml": types("wordprocessingml.document"),
    "word/document.xml": body(
      `${theirs}<w:r>${bold}<w:t>60</w:t></w:r></w:ins><w:r><w:t>日内付款</w:t></w:r><w:r><w:t>，含税</w:t></w:r>`,
    ),
  };
  // Both rules keep most of their words, so the marks must shrink to the difference: 60 becomes
  // 45, and 价 is added.
  const table = plan({ "60日内付款": "45日内付款", 含税: "含税价" });
  // The last argument names the author, and with it the script writes tracked changes instead of
  // plain text. Its ampersand has to be escaped in the attribute.
  expect(run("docx/scripts/replace_text.py", write("稿.docx", source), "还价.docx", table, "甲 & 乙").status).toBe(0);

  const made = read("还价.docx")["word/document.xml"]!.replaceAll(' xml:space="preserve"', "");
  // Ids and dates are not fixed, so they give way to a short word. The pattern demands ids of at
  // least six digits, well away from the 1 in use. Their insertion is closed after our deletion
  // and opened again behind our 45, because the 45 is not theirs.
  expect(made.replaceAll(/w:id="\d{6,}" w:author="甲 &amp; 乙" w:date="[^"]+"/g, "ours")).toBe(
    body(
      `${theirs}<w:r>${bold}</w:r><w:del ours><w:r>${bold}<w:delText>60</w:delText></w:r></w:del></w:ins>` +
        `<w:ins ours><w:r>${bold}<w:t>45</w:t></w:r></w:ins>${theirs}<w:r>${bold}</w:r></w:ins><w:r><w:t>日内付款</w:t></w:r>` +
        `<w:r><w:t>，含税</w:t></w:r><w:ins ours><w:r><w:t>价</w:t></w:r></w:ins><w:r></w:r>`,
    ),
  );
});

test("the outline of a contract tells what is proposed, and what stands in controls", () => {
  // Deleted text stands in delText and has to be shown as deleted. The run in the inner control
  // belongs to the same paragraph, so together they must read as one line.
  const proposal = `<w:p><w:del><w:r><w:delText>30</w:delText></w:r></w:del><w:ins><w:r><w:t>60</w:t></w:r></w:ins>
    <w:sdt><w:sdtContent><w:r><w:t> 日</w:t></w:r></w:sdtContent></w:sdt></w:p>`;
  const control = `<w:sdt><w:sdtContent>${paragraph("乙方：", "某公司")}</w:sdtContent></w:sdt>`;
  const body = `<w:document xmlns:w="w"><w:body>${control}${proposal}</w:body></w:document>`;
  const { stdout } = run("docx/scripts/outline.py", write("a.docx", { "word/document.xml": body }));
  // The paragraph in the control has a label instead of a number, so the count starts at 0 with
  // the next one.
  expect(stdout).toContain("控件 : 乙方：某公司\n   0 : [删除: 30][新增: 60] 日\n");
});

test("a row that is inserted moves all that refers to those below it", () => {
  const cell = (place: string, formula: string) => `<c r="${place}"><f>${formula}</f><v>1</v></c>`;
  const office = `xmlns:r="r" xmlns:xdr="xdr" xmlns:x14="x14" xmlns:xm="xm"`;
  // A row is about to be inserted at 3. C1 to C3 share a formula that is written out just in C1,
  // so once C3 moves, each cell needs its own. The hidden row 3, the merge, the note, the lower
  // edge of the drawing and the cell behind the defined name must all move down.
  const source = {
    "[Content_Types].xml": types("spreadsheetml.sheet"),
    "xl/workbook.xml": `<workbook ${office}><sheets><sheet name="明细" r:id="a"/><sheet name="汇总" r:id="b"/></sheets>
      <definedNames><definedName name="总额">明细!$C$4</definedName></definedNames><calcPr calcId="1"/></workbook>`,
    "xl/_rels/workbook.xml.rels": relations({
      a: ["worksheet", "worksheets/sheet1.xml"],
      b: ["worksheet", "worksheets/sheet2.xml"],
    }),
    "xl/worksheets/sheet1.xml": `<worksheet ${office}><sheetViews/><sheetData>
      <row r="1"><c r="C1" s="5"><f t="shared" si="0" ref="C1:C3">A1*B$1</f><v>9</v></c></row>
      <row r="2" ht="20"><c r="C2"><f t="shared" si="0"/><v>9</v></c></row>
      <row r="3" hidden="1"><c r="C3"><f t="shared" si="0"/><v>9</v></c></row>
      <row r="4">${cell("C4", "SUM(C1:C3)")}${cell("D4", "SUM(C1:C2)")}</row></sheetData>
      <mergeCells count="1"><mergeCell ref="A4:B4"/></mergeCells><drawing r:id="d"/>
      <extLst><x14:f><xm:f>汇总!$A$3:$A$4</xm:f></x14:f><xm:sqref>A2:A3</xm:sqref></extLst></worksheet>`,
    "xl/worksheets/_rels/sheet1.xml.rels": relations({
      d: ["drawing", "../drawings/drawing1.xml"],
      n: ["vmlDrawing", "../drawings/notes.vml"],
    }),
    // As libraries name it, which know no usual prefixes.
    "xl/drawings/notes.vml": `<xml xmlns:ns0="v"><ns0:shape><ns0:Row>3</ns0:Row></ns0:shape></xml>`,
    "xl/drawings/drawing1.xml": `<xdr:twoCellAnchor ${office}><xdr:from><xdr:row>1</xdr:row></xdr:from><xdr:to><xdr:row>3</xdr:row></xdr:to></xdr:twoCellAnchor>`,
    "xl/worksheets/sheet2.xml": `<worksheet><sheetData><row r="1">${cell("A1", "'明细'!C4&amp;&quot;C4&quot;")}${cell("B1", "C4+LOG10(明细!A:A)")}
      <c r="C1" t="str"><f>DISPIMG("ID_1",1)</f><v>图</v></c></row></sheetData></worksheet>`,
    "xl/cellimages.xml": "<seal/>",
    // Where Excel keeps its queries.
    "customXml/item1.xml": Buffer.from(`\ufeff<?xml version="1.0" encoding="utf-16"?><DataMashup/>`, "utf16le"),
  };
  // The changes are applied in order, so A3 to C3 are cells of the new row.
  const changes = plan([
    { sheet: "明细", insert: 3 },
    { sheet: "明细", set: { A3: "打印 & 纸", B3: 980.5, C3: "=A3*B3" } },
  ]);
  const { stdout } = run("xlsx/scripts/edit_workbook.py", write("台账.xlsx", source), "新.xlsx", changes);
  // SUM(C1:C2) ended right above the new row, and nothing tells whether it should include it. It
  // is left as it is and reported at its new place, D5. SUM(C1:C3) spans the insertion and grows
  // to C4.
  expect(stdout).toContain("不包括新行（要包括，就加上 extend）: 明细!D5 SUM(C1:C2)\n");

  const made = read("新.xlsx");
  const sheet = made["xl/worksheets/sheet1.xml"]!;
  // The new row takes its height from row 2 above it, and hidden goes along with the old row 3.
  // The stored results of the formulas are dropped, as they may no longer hold.
  expect(sheet.match(/<row.*<\/row>/s)![0]).toBe(
    `<row r="1"><c r="C1" s="5"><f>A1*B$1</f></c></row><row r="2" ht="20"><c r="C2"><f>A2*B$1</f></c></row>` +
      `<row r="3" ht="20"><c r="A3" t="inlineStr"><is><t xml:space="preserve">打印 &amp; 纸</t></is></c>` +
      `<c r="B3"><v>980.5</v></c><c r="C3"><f>A3*B3</f></c></row>` +
      `<row r="4" hidden="1"><c r="C4"><f>A4*B$1</f></c></row>` +
      `<row r="5"><c r="C5"><f>SUM(C1:C4)</f></c><c r="D5"><f>SUM(C1:C2)</f></c></row>`,
  );
  expect(sheet).toContain('<mergeCell ref="A5:B5"/>');
  // The formula points at the other sheet and stays, while the range beside it lies on this sheet
  // and grows.
  expect(sheet).toContain("<xm:f>汇总!$A$3:$A$4</xm:f></x14:f><xm:sqref>A2:A4</xm:sqref>");
  // Drawings count rows from 0: 1 is the second row and stays, 3 is the fourth and becomes 4. The
  // note's Row is counted the same way.
  expect(made["xl/drawings/drawing1.xml"]).toMatch(/<xdr:row>1<.*<xdr:row>4</);
  expect(made["xl/drawings/notes.vml"]).toContain("<ns0:Row>4<");
  expect(made["xl/workbook.xml"]).toContain("明细!$C$5");
  // C4 moves just where it means 明细: not within quotes, and not as a plain C4, which is this
  // sheet's own. A:A has no row to move, LOG10 is a function though it looks like a cell, and the
  // DISPIMG cell keeps its stored value.
  expect(made["xl/worksheets/sheet2.xml"]).toContain(
    `<c r="A1"><f>'明细'!C5&amp;"C4"</f></c><c r="B1"><f>C4+LOG10(明细!A:A)</f></c>` +
      `<c r="C1" t="str"><f>DISPIMG("ID_1",1)</f><v>图</v></c>`,
  );
  expect(made["xl/cellimages.xml"]).toBe("<seal/>");
});

test("rows and columns that go take along what belongs to them, and the rest stays right", () => {
  const office = `xmlns:r="r" xmlns:c="c"`;
  const number = (place: string, value: number) => `<c r="${place}"><v>${value}</v></c>`;
  const text = (place: string, words: string) => `<c r="${place}" t="inlineStr"><is><t>${words}</t></is></c>`;
  // A chart carries the numbers it last showed beside the reference, so both must follow the
  // sheet.
  const cache = (area: string, ...values: number[]) =>
    `<c:f>账!${area}</c:f><c:numCache><c:ptCount val="${values.length}"/>${values
      .map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`)
      .join("")}</c:numCache>`;
  // The merge A2:A3 has its text in row 2, which will be deleted. Column B, which goes as well,
  // holds another merge and a column of the table.
  const source = {
    "[Content_Types].xml": types("spreadsheetml.sheet"),
    "xl/workbook.xml": `<workbook ${office}><sheets><sheet name="账" r:id="a"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relations({ a: ["worksheet", "worksheets/sheet1.xml"] }),
    "xl/worksheets/sheet1.xml": `<worksheet ${office}><cols><col min="1" max="3" width="9"/></cols><sheetData>
      <row r="1">${text("A1", "组")}${text("B1", "作废")}${text("C1", "金额")}</row>
      <row r="2">${text("A2", "华东")}${number("C2", 10)}</row><row r="3">${number("C3", 20)}</row>
      <row r="4">${text("A4", "华北")}${number("C4", 30)}</row>
      <row r="5"><c r="C5"><f>SUM(C2:C4)-C2+SUM(表[作废])+SUM(表[金额])</f></c></row></sheetData>
      <mergeCells count="2"><mergeCell ref="A2:A3"/><mergeCell ref="B2:B4"/></mergeCells>
      <conditionalFormatting sqref="A2:C4"><formula>$C2&gt;15</formula></conditionalFormatting><tableParts/></worksheet>`,
    "xl/worksheets/_rels/sheet1.xml.rels": relations({
      t: ["table", "../tables/table1.xml"],
      n: ["comments", "../comments1.xml"],
    }),
    "xl/comments1.xml": `<comments><comment ref="C2"><t>旧</t></comment><comment ref="C4"><t>新</t></comment></comments>`,
    "xl/tables/table1.xml": `<table displayName="表" ref="A1:C4"><tableColumns count="3"><tableColumn id="1" name="组"/><tableColumn id="2" name="作废"/><tableColumn id="3" name="金额"/></tableColumns></table>`,
    "xl/charts/chart1.xml": `<chart ${office}>${cache("$C$2:$C$4", 10, 20, 30)}</chart>`,
  };
  // Each change counts from what the one before has left: B1 and B3 are the old C1 and C4.
  const changes = plan([
    { sheet: "账", delete: 2 },
    { sheet: "账", delete: "B" },
    { sheet: "账", set: { B1: "实收", B3: 35 } },
  ]);
  const { stdout } = run("xlsx/scripts/edit_workbook.py", write("账.xlsx", source), "账2.xlsx", changes);
  // The cell is named by where it stood when its reference broke: the deleted row had moved C5 to
  // C4, and column B was still there. The formula is quoted as it was before the changes.
  expect(stdout).toContain("现在是 #REF!: 账!C4 SUM(C2:C4)-C2+SUM(表[作废])+SUM(表[金额])");
  const made = read("账2.xlsx");
  const sheet = made["xl/worksheets/sheet1.xml"]!;
  expect(sheet).toContain('<cols><col min="1" max="2" width="9"/></cols>');
  // The text of the merged cell passes to the row that remains, so 华东 now stands beside the 20 of
  // the old C3. A merge of a single cell would be left, and it is dropped.
  expect(sheet).toContain(`<row r="2">${text("A2", "华东")}${number("B2", 20)}</row>`);
  // The range shrinks from C2:C4 to B2:B3, while the single C2 and the column 作废 are gone and
  // become #REF!. Writing 实收 into the header renames the table's column, and the formula follows.
  expect(sheet).toContain("<f>SUM(B2:B3)-#REF!+SUM(#REF!)+SUM(表[实收])</f>");
  expect(sheet).not.toContain("mergeCell");
  // The condition is written for the first row of its area, so it still says row 2, and just the
  // column moves.
  expect(sheet).toContain('sqref="A2:B3"><formula>$B2&gt;15</formula>');
  expect(made["xl/comments1.xml"]).toBe(`<comments><comment ref="B3"><t>新</t></comment></comments>`);
  expect(made["xl/tables/table1.xml"]).toBe(
    `<table displayName="表" ref="A1:B3"><tableColumns count="2"><tableColumn id="1" name="组"/><tableColumn id="3" name="实收"/></tableColumns></table>`,
  );
  // 20 is the old C3, and 35 is what the plan has put in place of 30.
  expect(made["xl/charts/chart1.xml"]).toBe(`<chart ${office}>${cache("$B$2:$B$3", 20, 35)}</chart>`);

  // Row 1 is the header of the table. The source can be used again because the first run wrote to
  // another file.
  const refused = plan([{ sheet: "账", delete: 1 }]);
  expect(run("xlsx/scripts/edit_workbook.py", "账.xlsx", "账3.xlsx", refused).stderr).toContain("不能删掉表格“表”");
});

test.skipIf(process.platform === "win32")(
  "a file that cannot be written to its end leaves the old one as it was",
  () => {
    const source = {
      "[Content_Types].xml": types("wordprocessingml.document"),
      "word/document.xml": `<w:p xmlns:w="w"/>`,
    };
    // These digits compress too little to fit under the limit set below, so the saving is bound to
    // break off.
    write("稿.docx", {
      ...source,
      "word/media/a.png": Array.from({ length: 9999 }, (_, index) => index * index).join(""),
    });
    const before = readFileSync(join(folder, "稿.docx"));
    const script = join(import.meta.dirname, "../../../../shipped/default-skills/docx/scripts/replace_text.py");
    // ulimit caps the size of the files that the script can write. Source and target are the same,
    // which is where writing straight into the target would destroy the old content. The plan is
    // written by Node before the shell starts, so the limit does not touch it.
    const command = `ulimit -f 4; "${python}" -B "${script}" 稿.docx 稿.docx ${plan({ a: "b" })}`;
    const { stderr } = spawnSync("/bin/sh", ["-c", command], { encoding: "utf8", cwd: folder });
    expect(stderr).toContain("无法读写");
    expect(readFileSync(join(folder, "稿.docx"))).toEqual(before);
    // The unfinished file has to be cleared away as well.
    expect(readdirSync(folder).filter((name) => name.endsWith(".tmp"))).toEqual([]);
  },
);

test("a row at the end of a filtered list belongs to it, and formulas that nobody has calculated are told", () => {
  // An empty v element counts as no result, also when it is written with a space.
  const list = `<row r="1"><c r="A1"><v>0</v></c></row><row r="2"><c r="A2"><f>1+1</f><v /></c></row>`;
  const source = {
    "[Content_Types].xml": types("spreadsheetml.sheet", "xl/workbook.xml"),
    "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="账" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relations({ r1: ["worksheet", "worksheets/sheet1.xml"] }),
    "xl/worksheets/sheet1.xml": `<worksheet><sheetData>${list}</sheetData><autoFilter ref="A1:A2"/></worksheet>`,
  };
  expect(run("xlsx/scripts/check_workbook.py", write("单.xlsx", source)).stdout).toContain("1 个公式没有计算结果");
  // Row 3 comes right after the last row of the filter, so extend has to ask for it to be taken
  // in. The plan is a single change here instead of a list.
  const change = plan({ sheet: "账", insert: 3, extend: true });
  run("xlsx/scripts/edit_workbook.py", "单.xlsx", "单2.xlsx", change);
  expect(read("单2.xlsx")["xl/worksheets/sheet1.xml"]).toContain(`<autoFilter ref="A1:A3"/>`);
});

test.each([
  ["docx/scripts/outline.py"],
  ["xlsx/scripts/check_workbook.py"],
  ["pptx-template/scripts/template_deck.py", "list"],
])("%s does not unpack what would fill the memory", (script, ...command) => {
  // One package has the main parts of all three formats, so the same file serves each of the
  // scripts.
  const parts = { "word/document.xml": "<w/>", "xl/workbook.xml": "<w/>", "ppt/presentation.xml": "<w/>" };
  // The entity stands for 99 characters and is used once, so it is refused for being declared and
  // not for its size.
  const entities = `<!DOCTYPE w [<!ENTITY a "${"a".repeat(99)}">]><w>&a;</w>`;
  const multiplied = write("entities", Object.fromEntries(Object.keys(parts).map((part) => [part, entities])));
  expect(run(script, ...command, multiplied).stderr).toContain("已损坏");

  write("bomb", parts);
  // The data stays tiny, and just the declared size is changed: 2 ** 31 bytes are 2 GB, above the
  // limit of 1 GB. The script has to go by that figure before it unpacks anything.
  const bomb = readFileSync(join(folder, "bomb"));
  // What the list at the end says of the first part's size.
  bomb.writeUInt32LE(2 ** 31, bomb.indexOf("PK\x01\x02") + 24);
  writeFileSync(join(folder, "bomb"), bomb);
  expect(run(script, ...command, "bomb").stderr).toContain("解开后超过 1 GB");
});

test("calculating a workbook does not tell its sender where it is", () => {
  // This picture lies outside the workbook, so a program that opens the file could fetch it and
  // thereby tell that it was opened.
  const picture = `<Relationship Id="r1" Type="http://x/relationships/image" Target="http://127.0.0.1:9/seen.png" TargetMode="External"/>`;
  const source = {
    "[Content_Types].xml": types("spreadsheetml.sheet", "xl/workbook.xml"),
    "xl/workbook.xml": `<workbook><sheets><sheet name="账" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relations({ r1: ["worksheet", "worksheets/sheet1.xml"] }),
    "xl/worksheets/sheet1.xml": `<worksheet><sheetData/></worksheet>`,
    "xl/drawings/_rels/drawing1.xml.rels": `<Relationships>${picture}</Relationships>`,
  };
  // The loop leaves the last argument in file, which is the workbook to be calculated. It is
  // copied for the test to look at, and the failure that follows must not keep the script from
  // writing its own result.
  const program = `#!/bin/sh\nfor file; do :; done; cp "$file" "${folder}/given.xlsx"; exit 1`;
  writeFileSync(join(folder, "soffice"), program, { mode: 0o755 });
  const change = plan([{ sheet: "账", set: { A1: 1 } }]);
  // The fake program needs cp, so the system's folders are on this PATH, too.
  const env = { PATH: `${folder}:/usr/bin:/bin` };
  runWith(env, "xlsx/scripts/edit_workbook.py", write("账.xlsx", source), "账2.xlsx", change);
  const linked = (name: string) => read(name)["xl/drawings/_rels/drawing1.xml.rels"];
  // The link is cut in the copy that is handed over for calculation and kept in the workbook that
  // the script writes.
  expect(linked("given.xlsx")).toContain(`Target="none"`);
  expect(linked("账2.xlsx")).toContain(picture);
});

test("a new deck has its own tables and notes, and nothing of the pages that were left out", () => {
  const names = `xmlns:p="p" xmlns:a="a" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"`;
  const words = (text: string) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`;
  const shape = (name: string, text: string) =>
    `<p:sp><p:nvSpPr><p:cNvPr id="2" name="${name}"/></p:nvSpPr><p:txBody>${text}</p:txBody></p:sp>`;
  const row = (...cells: string[]) =>
    `<a:tr>${cells.map((text) => `<a:tc><a:txBody>${words(text)}</a:txBody></a:tc>`).join("")}</a:tr>`;
  const table = `<p:graphicFrame><p:cNvPr id="3" name="表格"/><a:tbl>${row("区域", "八月")}${row("华东", "620")}${row("合计", "620")}</a:tbl></p:graphicFrame>`;
  const point = (kind: string, value: string | number) =>
    `<c:${kind}><c:pt idx="0"><c:v>${value}</c:v></c:pt></c:${kind}>`;
  const chart = `<p:graphicFrame><p:cNvPr id="4" name="图"/><c:chart xmlns:c="c" r:id="chart"/></p:graphicFrame>`;
  // Leads to page 2, which the plan leaves out: the words may stay, the link may not.
  const link = `<a:p><a:r><a:rPr><a:hlinkClick r:id="next"/></a:rPr><a:t>报价</a:t></a:r></a:p>`;
  const layout: [string, string] = ["slideLayout", "../slideLayouts/slideLayout1.xml"];
  // A page consists of three parts: the slide, its relationships and its notes. links is spread
  // last, so it can add to the layout and notes or replace them.
  const slide = (number: number, content: string, links = {}) => ({
    [`ppt/slides/slide${number}.xml`]: `<p:sld ${names}>${content}</p:sld>`,
    [`ppt/slides/_rels/slide${number}.xml.rels`]: relations({
      layout,
      notes: ["notesSlide", `../notesSlides/notesSlide${number}.xml`],
      ...links,
    }),
    [`ppt/notesSlides/notesSlide${number}.xml`]: `<p:notes ${names}>${shape("备注", words("八月讲稿"))}</p:notes>`,
  });
  const source = {
    "[Content_Types].xml": types("presentationml.template", "ppt/presentation.xml"),
    "_rels/.rels": relations({ a: ["officeDocument", "ppt/presentation.xml"] }),
    "ppt/presentation.xml": `<p:presentation ${names}><p:sldIdLst><p:sldId id="256" r:id="a"/><p:sldId id="257" r:id="b"/></p:sldIdLst></p:presentation>`,
    "ppt/_rels/presentation.xml.rels": relations({
      a: ["slide", "slides/slide1.xml"],
      b: ["slide", "slides/slide2.xml"],
    }),
    "ppt/slideLayouts/slideLayout1.xml": `<p:sldLayout ${names}/>`,
    ...slide(1, shape("目录", link) + table + chart, {
      next: ["slide", "slide2.xml"],
      chart: ["chart", "../charts/chart1.xml"],
    }),
    "ppt/charts/chart1.xml": `<c:chartSpace xmlns:c="c"><c:chart><c:ser>${point("tx", "收入")}${point("cat", "八月")}${point("val", 620)}</c:ser></c:chart></c:chartSpace>`,
    "ppt/charts/_rels/chart1.xml.rels": relations({ data: ["package", "../embeddings/book1.xlsx"] }),
    "ppt/embeddings/book1.xlsx": "八月的数据",
    ...slide(2, shape("标题", words("底价 88 元"))),
  };
  // Page 1 is used twice and page 2 not at all. The first use gives the table one row more than
  // the template has, and the second gives neither a table nor notes.
  const pages = plan([
    {
      page: 1,
      tables: {
        表格: [
          ["区域", "九月"],
          ["华东", 700],
          ["华北", 100],
          ["合计", 800],
        ],
      },
      charts: {
        图: [
          ["", "收入"],
          ["九月", 800],
        ],
      },
      notes: "九月讲稿",
    },
    {
      page: 1,
      charts: {
        图: [
          ["", "收入"],
          ["十月", 900],
        ],
      },
    },
  ]);
  const { stdout } = run(
    "pptx-template/scripts/template_deck.py",
    "build",
    write("八月.potx", source),
    "九月.pptx",
    pages,
  );
  // These texts were taken over from the template and are listed for a person to look at: the
  // words of the link on both pages, and the table on the second, for which the plan has nothing.
  expect(stdout).toContain("    第 1 页 目录: 报价\n    第 2 页 目录: 报价\n    第 2 页 表格“表格”: 区域 | 八月");

  const made = read("九月.pptx");
  expect(
    made["ppt/slides/slide1.xml"]!.replaceAll(/<[^>]+>/g, " ")
      .split(/\s+/)
      .join(" ")
      .trim(),
  ).toBe("报价 区域 九月 华东 700 华北 100 合计 800");
  // The search goes through all parts, not just what is shown: the old notes must be gone from the
  // second page as well, and the old embedded workbook with its data.
  const all = Object.values(made).join("\n");
  expect(all).toContain("九月讲稿");
  expect(all).not.toMatch(/八月讲稿|底价|hlinkClick|八月的数据/);
  // Without references and tags, what is left is the name of the series, the category, the number
  // format and the value.
  expect(made["ppt/charts/chart1.xml"]!.replaceAll(/<c:f>[^<]+<.c:f>|<[^>]+>/g, " ").split(/\s+/)).toEqual([
    "",
    "收入",
    "九月",
    "General",
    "800",
    "",
  ]);
  // The second use of the page needs a chart of its own, or both pages would show the same
  // numbers.
  expect(made["ppt/charts/chart2.xml"]).toContain("十月");
  expect(made["ppt/presentation.xml"]).toMatch(/<p:sldId id="256" r:id="\w+"\/><p:sldId id="257" r:id="\w+"\/>/);
  expect(made["[Content_Types].xml"]).toContain("presentationml.presentation.main");
});

test("a page gets speaker notes although its template has none", () => {
  const names = `xmlns:p="p" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"`;
  const slides = `<p:sldIdLst><p:sldId id="256" r:id="a"/></p:sldIdLst>`;
  // This template has a theme but neither notes nor a master for them, so the script has to make
  // both.
  write("无备注.pptx", {
    "[Content_Types].xml": types("presentationml.presentation", "ppt/presentation.xml"),
    "_rels/.rels": relations({ a: ["officeDocument", "ppt/presentation.xml"] }),
    "ppt/presentation.xml": `<p:presentation ${names}><p:sldMasterIdLst/>${slides}</p:presentation>`,
    "ppt/_rels/presentation.xml.rels": relations({ a: ["slide", "slides/slide1.xml"] }),
    "ppt/theme/theme1.xml": "<theme/>",
    "ppt/slides/slide1.xml": `<p:sld ${names}/>`,
    "ppt/slides/_rels/slide1.xml.rels": relations({ a: ["slideLayout", "../slideLayouts/slideLayout1.xml"] }),
    "ppt/slideLayouts/slideLayout1.xml": `<p:sldLayout ${names}><p:cSld name="正文"/></p:sldLayout>`,
  });
  const script = "pptx-template/scripts/template_deck.py";
  // The notes contain characters that XML reserves and a line break, which the list shows as a
  // slash.
  const pages = plan([{ page: 1, notes: "先讲 <乙>\n再讲甲" }, { page: 1 }]);
  expect(run(script, "build", "无备注.pptx", "有备注.pptx", pages).status).toBe(0);
  const { stdout } = run(script, "list", "有备注.pptx");
  // There is one match, because the second use of the page was given no notes.
  expect(stdout.match(/备注: .+/g)).toEqual(["备注: 先讲 <乙> / 再讲甲"]);
  // PowerPoint takes no notes without their master.
  expect(read("有备注.pptx")["ppt/presentation.xml"]).toContain("<p:notesMasterId ");
});

test.each([
  ["docx/scripts/outline.py", "旧.doc", "旧的 .doc 格式"],
  ["xlsx/scripts/edit_workbook.py", "旧.xls", "旧的 .xls 格式"],
  ["docx/scripts/replace_text.py", "没有.docx", "找不到文件: 没有.docx"],
])("%s says in a sentence why it cannot work with %s", (script, name, sentence) => {
  // A few bytes are enough for the old formats. 没有.docx is not made, as its absence is what the
  // last case is about.
  if (name.startsWith("旧")) writeFileSync(join(folder, name), Buffer.from("d0cf11e0a1b11ae1", "hex"));
  // The outline takes just its input, while the other scripts want a target and a plan as well.
  const others = script.includes("outline") ? [] : ["x.docx", plan({ a: "b" })];
  const { status, stderr } = run(script, name, ...others);
  expect(status).toBe(1);
  expect(stderr).toContain(sentence);
  // An uncaught Python error would end with status 1, too, so the test also asks that no traceback
  // is shown.
  expect(stderr).not.toContain("Traceback");
});
