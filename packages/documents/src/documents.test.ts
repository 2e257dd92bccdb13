/*
 * Builds small sample documents and checks what the reader makes of them. Zipped formats are
 * written as a few XML parts, PDFs are edited as text, and old binary files come from a library or
 * a fixture, some with single bytes changed. One table gives the text expected of each sample, a
 * second the reason for a refusal, a third holds RTF sources; these call the extraction directly.
 * The tests at the end go through createDocumentReader instead, which starts a program in a
 * process of its own. All samples share one temporary folder that is removed afterwards.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { CFB, utils, write } from "@e965/xlsx";
import { build } from "esbuild";
import { gunzipSync, zipSync } from "fflate";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { pdfText, pdfWith } from "../../../tools/sample-files/pdf";
import { createDocumentReader } from "./document-reader";
import { extractTextFromFile } from "./extract-text";
import { rtfToPlainText } from "./rtf-text";

// Within the project, for the reader's program looks for the PDF library above itself.
mkdirSync("dist", { recursive: true });
const folder = mkdtempSync(resolve("dist/documents-test-"));
afterAll(() => rmSync(folder, { recursive: true }));
// The reader logs each reading that fails, and some tests below make it fail on purpose.
vi.spyOn(console, "warn").mockImplementation(() => {});

/**
 * A second call with the same name overwrites the file, which the last test uses to change a
 * document in place.
 */
function fileWith(name: string, content: string | Uint8Array): string {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}
const zip = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, Buffer.from(xml)])));
/**
 * Ids count from r0 in the order of the targets. The samples refer to their parts by these ids, so
 * a new target belongs at the end.
 */
const relations = (...targets: string[]) =>
  `<R>${targets.map((target, index) => `<Relationship Id="r${index}" Target="${target}"/>`).join("")}</R>`;
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const paragraph = (text: string) => `<w:p>${run(text)}</w:p>`;

/**
 * Holds two things that must not show: the `w:tab` inside `w:tabs` only defines a tab stop, and
 * `w:rt` is the pronunciation above 乙. Cells of a row are joined by a tab.
 */
const word = zip({
  "word/document.xml": `<w:d><w:p><w:tabs><w:tab/></w:tabs><w:t>甲 &amp; </w:t>
    <w:ruby><w:rt><w:t>yǐ</w:t></w:rt><w:rubyBase><w:t>乙</w:t></w:rubyBase></w:ruby></w:p>
    <w:tr><w:tc>${paragraph("左")}</w:tc><w:tc>${paragraph("右")}</w:tc></w:tr></w:d>`,
});
/**
 * A1 points to shared string 0, whose phonetic part is left out. B1 does not exist, yet keeps its
 * column. Date format 14 turns 45292 into 2024-01-01. The stored results of E1 and F1 are empty
 * and 0, and the workbook asks for recalculation, so both are worked out: 3 × 2 = 6, then 6 + 1 =
 * 7.
 */
const workbook = zip({
  "xl/workbook.xml": `<w><sheet name="账目" r:id="r0"/><calcPr fullCalcOnLoad="1"/></w>`,
  "xl/_rels/workbook.xml.rels": relations("/xl/worksheets/a.xml"),
  "xl/sharedStrings.xml": `<s><si><r><t>房</t></r><r><t>租</t></r><rPh><t>fángzū</t></rPh></si></s>`,
  "xl/styles.xml": `<s><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></s>`,
  "xl/worksheets/a.xml": `<s><row><c r="A1" t="s"><v>0</v></c><c r="C1" s="0"><f>1+2</f><v>3</v></c>
    <c r="D1" s="1"><v>45292</v></c><c r="E1"><f>C1*2</f><v/></c><c r="F1"><f>E1+1</f><v>0</v></c></row></s>`,
});
/**
 * `how` lands in the tag as it is, so it can bring an attribute along: `strike w:val="0"` says
 * that the text is not crossed out.
 */
const struck = (text: string, how = "strike") => `<w:r><w:rPr><w:${how}/></w:rPr><w:t>${text}</w:t></w:r>`;
/**
 * The first cell has one struck run and one that switches it off. The second is struck through the
 * font of its style. The third has both, and there the runs decide: 4500 stays plain although the
 * cell's style is struck.
 */
const struckWorkbook = zip({
  "xl/workbook.xml": `<w><sheet name="账" r:id="r0"/></w>`,
  "xl/_rels/workbook.xml.rels": relations("sheet.xml"),
  "xl/sharedStrings.xml": `<s><si><r><rPr><strike/></rPr><t>5000</t></r><r><rPr><strike val="0"/></rPr><t>4500</t></r></si></s>`,
  "xl/styles.xml": `<s><fonts><font/><font><strike/></font></fonts><cellXfs><xf fontId="0"/><xf fontId="1"/></cellXfs></s>`,
  "xl/sheet.xml": `<s><row><c t="s"><v>0</v></c><c s="1"><v>3</v></c><c t="s" s="1"><v>0</v></c></row></s>`,
});
/**
 * `depth` counts from 0, and list 7 is the one that the contract's numbering part defines.
 */
const numbered = (depth: number, text: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="7"/></w:numPr></w:pPr>${text}</w:p>`;
/**
 * Each text gets an element of its own, so neighbours have to be joined: 3 and 0 must read as one
 * deleted 30.
 */
const proposal = (kind: "ins" | "del", ...texts: string[]) =>
  texts.map((text) => `<w:${kind}><w:r><w:t>${text}</w:t></w:r></w:${kind}>`).join("");
/**
 * The point in the middle is empty and must not leave a blank line.
 */
const diagram = `<d:m>${["立项", "", "验收"].map((text) => `<d:pt><d:t><a:p><a:r><a:t>${text}</a:t></a:r></a:p></d:t></d:pt>`).join("")}</d:m>`;
/**
 * The list starts at 9 in Chinese numerals, so the first two paragraphs are 第九条 and 第十条. The level
 * below is marked `isLgl` and therefore reads 10.1, not 十.1. The paragraph 附则 has no numbering
 * itself: its style T is based on B, which belongs to list 7, so it becomes 第十一条. The relations
 * make r0 the header, r1 the chart and r2 the diagram. The chart's category 45505 is a date only
 * by its format code.
 */
const contract = zip({
  "word/document.xml": `<w:d>${numbered(0, run("租期"))}${numbered(
    0,
    `${proposal("del", "3", "0")}${proposal("ins", "60")}${run("日")}
    <w:commentReference w:id="4"/>`,
  )}${numbered(1, run("例外"))}<w:p><w:pPr><w:pStyle w:val="T"/></w:pPr>${run("附则")}</w:p>
    <w:p><w:r><w:rPr><w:vanish/></w:rPr><w:t>底价</w:t></w:r></w:p><w:p><c:chart r:id="r1"/></w:p><w:p><d:relIds r:dm="r2" r:lo="r1"/></w:p></w:d>`,
  "word/_rels/document.xml.rels": relations("header1.xml", "charts/chart1.xml", "diagrams/data1.xml"),
  "word/diagrams/data1.xml": diagram,
  "word/header1.xml": paragraph("编号 8"),
  "word/comments.xml": `<w:c><w:comment w:id="4" w:author="王芳">${paragraph("太长")}</w:comment></w:c>`,
  "word/styles.xml": `<w:s><w:style w:styleId="B"><w:numPr><w:numId w:val="7"/></w:numPr></w:style>
    <w:style w:styleId="T"><w:basedOn w:val="B"/></w:style></w:s>`,
  "word/numbering.xml": `<w:n><w:abstractNum w:abstractNumId="1">
    <w:lvl w:ilvl="0"><w:start w:val="9"/><w:numFmt w:val="chineseCountingThousand"/><w:lvlText w:val="第%1条"/></w:lvl>
    <w:lvl w:ilvl="1"><w:isLgl/><w:lvlText w:val="%1.%2"/></w:lvl></w:abstractNum>
    <w:num w:numId="7"><w:abstractNumId w:val="1"/></w:num></w:n>`,
  "word/charts/chart1.xml": `<c:c><c:title><a:t>收入</a:t></c:title><c:ser><c:tx><c:v>华东</c:v></c:tx>
    <c:cat><c:numCache><c:formatCode>yyyy/m</c:formatCode><c:pt idx="0"><c:v>45505</c:v></c:pt></c:numCache></c:cat><c:val><c:pt idx="0"><c:v>620</c:v></c:pt></c:val></c:ser></c:c>`,
});
/**
 * Nothing hidden is dropped; sheet, column and row are marked instead. The rows keep their own
 * numbers 3 and 5, with no line for the missing 4.
 */
const accounts = zip({
  "xl/workbook.xml": `<w><sheet name="底稿" state="hidden" r:id="r0"/></w>`,
  "xl/_rels/workbook.xml.rels": relations("sheet.xml"),
  "xl/sheet.xml": `<s><cols><col min="2" max="2" hidden="1"/></cols><row r="3"><c r="A3"><v>1</v></c><c r="B3"><v>2</v></c></row>
    <row r="5" hidden="1"><c r="A5"><v>3</v></c></row></s>`,
  "xl/_rels/sheet.xml.rels": relations("comments1.xml"),
  "xl/comments1.xml": `<c><comment ref="A3"><t>含税</t></comment></c>`,
});
const formats = [
  ["0.0%", 0.085],
  ["&quot;¥&quot;#,##0.00", 0.1 + 0.2],
  ["_ [$$-409]* #,##0.00_ ;_ ¥* -#,##0.00_ ", -1200],
  ["#,##0,&quot;千元&quot;", 12345],
  ["000000", 42],
  ["[h]:mm", 1.5],
  ["[&gt;=10000]0!.0,&quot;万&quot;;0", 5],
  ["#,##0.00_);[Red]\\(#,##0.00\\)", -1234567.5],
  ["m&quot;月&quot;d&quot;日&quot;", 45292],
] as const;
/**
 * Cell, style and format share one index: the cell at index 4 has style 4, which names format 204.
 * Ids from 200 on stay clear of the built-in ones.
 */
const figures = zip({
  "xl/workbook.xml": `<w><sheet name="数" r:id="r0"/></w>`,
  "xl/_rels/workbook.xml.rels": relations("sheet.xml"),
  "xl/styles.xml": `<s>${formats.map(([code], id) => `<numFmt numFmtId="${id + 200}" formatCode="${code}"/>`).join("")}
    <cellXfs>${formats.map((_, id) => `<xf numFmtId="${id + 200}"/>`).join("")}</cellXfs></s>`,
  "xl/sheet.xml": `<s><row>${formats.map(([, value], style) => `<c s="${style}"><v>${value}</v></c>`).join("")}</row></s>`,
});
/**
 * The presentation lists r1 before r0, so 2.xml is the first slide, whatever the file names say.
 * Its comment is of the newer kind, whose authors have ids in braces; the reply stands first in
 * the XML but must follow the comment. The other slide names the same diagram twice, as data and
 * as drawing, and its words must appear once.
 */
const slides = zip({
  "ppt/presentation.xml": `<p><p:sldId r:id="r1"/><p:sldId r:id="r0"/></p>`,
  "ppt/_rels/presentation.xml.rels": relations("slides/1.xml", "slides/2.xml"),
  "ppt/slides/1.xml": paragraph("后"),
  "ppt/slides/2.xml": paragraph("先"),
  "ppt/slides/_rels/1.xml.rels": relations(
    "../comments/comment1.xml",
    "../diagrams/data1.xml",
    "../diagrams/drawing1.xml",
  ),
  "ppt/diagrams/data1.xml": diagram,
  "ppt/diagrams/drawing1.xml": diagram,
  "ppt/slides/_rels/2.xml.rels": relations("../comments/modernComment_1.xml"),
  "ppt/comments/comment1.xml": `<c><p:cm authorId="0"><p:text>太快</p:text></p:cm></c>`,
  "ppt/comments/modernComment_1.xml": `<c><q:cm authorId="{A}"><q:replyLst><q:reply authorId="0"><a:t>好</a:t></q:reply></q:replyLst>
    <a:t>换一张</a:t></q:cm></c>`,
  "ppt/commentAuthors.xml": `<c><p:cmAuthor id="0" name="王芳"/></c>`,
  "ppt/authors.xml": `<c><q:author id="{A}" name="李雷"/></c>`,
});
/**
 * The content goes in as markup and is not escaped, so calls can be nested.
 */
const m = (name: string, ...content: string[]) => `<m:${name}>${content.join("")}</m:${name}>`;
const signs = (text: string) => m("r", m("t", text));
/**
 * `where` is the first half of the value: `super` gives superscript, `sub` gives subscript.
 */
const raised = (text: string, where = "super") =>
  `<w:r><w:rPr><w:vertAlign w:val="${where}script"/></w:rPr><w:t>${text}</w:t></w:r>`;
/**
 * The field has no stored result, so the reader has to work from the instruction itself.
 */
const equation = (instruction: string) =>
  `<w:r><w:fldChar w:fldCharType="begin"/></w:r><w:instrText>${instruction}</w:instrText><w:fldChar w:fldCharType="end"/>`;
/**
 * An empty degree that is marked as hidden has to give a plain `\sqrt`, without brackets for an
 * index.
 */
const root = m("rad", `<m:radPr><m:degHide m:val="1"/></m:radPr>`, m("deg"), m("e", signs("n")));
const powers = m("sSup", m("e", m("sSub", m("e", signs("x")), m("sub", signs("i")))), m("sup", signs("2")));
/**
 * Raised signs become Unicode ones where they are part of a figure, as in 10⁻⁸, while the raised
 * [3] is a citation and stays as it is. The special hyphen and the sign from the Symbol font turn
 * into - and ±. `\r(3,8)` is the cube root of 8. The cell over two columns is followed by two
 * tabs, so P stays in the third column.
 */
const paper = zip({
  "word/document.xml": `<w:d><w:p>${run("1.2×10")}${raised("−")}${raised("8")}${run("，CO")}${raised("2", "sub")}${raised("[3]")}
    <w:r><w:t>，3</w:t><w:noBreakHyphen/><w:t>5</w:t><w:sym w:font="Symbol" w:char="F0B1"/></w:r>
    <w:footnoteReference w:id="7"/></w:p>
    <w:p><m:oMath>${signs("t=")}${m("f", m("num", signs("a−b")), m("den", root))}</m:oMath></w:p>
    <w:p><m:oMath>${m("nary", `<m:naryPr><m:chr m:val="∑"/></m:naryPr>`, m("sub", signs("i=1")), m("sup", signs("n")), m("e", powers))}</m:oMath>${run("，")}${equation("eq \\f(1,\\r(3,8))")}</w:p>
    <w:tr><w:tc><w:gridSpan w:val="2"/>${paragraph("均值")}</w:tc><w:tc>${paragraph("P")}</w:tc></w:tr></w:d>`,
  "word/footnotes.xml": `<w:f><w:footnote w:id="7">${paragraph("双侧")}</w:footnote></w:f>`,
});
/**
 * Only the base text may remain; the pronunciation above it is left out.
 */
const guidedOpenDocument = zip({
  "content.xml":
    "<t:p>在<t:ruby><t:ruby-base>京</t:ruby-base><t:ruby-text><t:span>jīng</t:span></t:ruby-text></t:ruby></t:p>",
});
/**
 * The value matters, not the presence of the attribute: a style with `none` names the line and yet
 * has none.
 */
const lineThrough = (name: string, line: string) =>
  `<s:style style:name="${name}"><s:text-properties style:text-line-through-style="${line}"/></s:style>`;
/**
 * Two struck spans side by side read as one 5000. The strike can also come from the style of a
 * cell; an empty cell with that style gives no mark, only its tab.
 */
const struckOpenDocument = zip({
  "content.xml": `<d>${lineThrough("S", "solid")}${lineThrough("N", "none")}<t:table-row>
    <t:table-cell><t:p><t:span text:style-name="S">50</t:span><t:span text:style-name="S">00</t:span>4500</t:p></t:table-cell>
    <t:table-cell table:style-name="S"><t:p>3</t:p></t:table-cell><t:table-cell table:style-name="S"/>
    <t:table-cell table:style-name="N"><t:p>5</t:p></t:table-cell></t:table-row></d>`,
});
/**
 * Deleted words stand in the list of changes at the top, not in the paragraph. `t:change` only
 * marks the place, and the 30 has to be fetched by the id. Inserted words stand in the paragraph,
 * between two marks with the same id.
 */
const proposedOpenDocument = zip({
  "content.xml": `<d><t:tracked-changes><t:changed-region text:id="a"><t:deletion><d:creator>王芳</d:creator><t:p>30</t:p></t:deletion></t:changed-region>
    <t:changed-region text:id="b"><t:insertion/></t:changed-region></t:tracked-changes>
    <t:p>付款<t:change text:change-id="a"/><t:change-start text:change-id="b"/>60<t:change-end text:change-id="b"/>日</t:p></d>`,
});
const oldSlides = gunzipSync(readFileSync(join(import.meta.dirname, "fixtures/two-slides.ppt.gz")));
const oldWorkbook = write(
  { SheetNames: ["账"], Sheets: { 账: utils.aoa_to_sheet([["房租", 3]]) } },
  { type: "buffer", bookType: "biff8" },
) as Buffer;
const oldWord = gunzipSync(readFileSync(join(import.meta.dirname, "fixtures/notes-and-guides.doc.gz")));

/** Somebody proposes other words for its first ones, the others are crossed out, and its list begins anew with 5. */
function negotiatedWord(): Uint8Array {
  const bytes = gunzipSync(readFileSync(join(import.meta.dirname, "fixtures/table-and-list.doc.gz")));
  const container = CFB.read(bytes, { type: "buffer" });
  const [text, tables] = ["WordDocument", "1Table"].map((name) => CFB.find(container, name)!);
  // A copy that is patched below, and only takes effect once it is put back as the content of the
  // stream.
  const file = Buffer.from(text!.content);
  // `looks` is where the block with the character formats starts, and `free` an unused place
  // within it.
  const [looks, free] = [2560, 100];
  for (const [run, code] of [0x0800, 0x0801, 0x0837].entries()) {
    // Places within the block are stored halved. The first format lies at 100 and is entered as
    // 50, the next ones at 104 and 108 as 52 and 54; each therefore has to begin at an even
    // offset.
    file[looks + 20 + run] = free / 2 + run * 2;
    // Four bytes per format: the length 3, the code with its low byte first, and 1 to switch it
    // on. In the expected text the three codes show as deleted, inserted and crossed out.
    file.set([3, code & 255, code >> 8, 1], looks + free + run * 4);
  }
  const at = file.readUInt32LE(0x2ea);
  // `Buffer.from` copies, so the change to the copy leaves the original list data in the stream as
  // it was.
  const listUses = Buffer.from(tables!.content).subarray(at, at + 44);
  listUses[32] = 1;
  // The new list data goes to the end of the stream, so no other position in it shifts. The
  // pointer must be set before the content grows, while the length still equals the place where
  // the data will begin.
  file.writeUInt32LE(tables!.content.length, 0x2ea);
  // The 5 in the added bytes is the number with which the list begins anew, seen as `5.` in the
  // expected text.
  tables!.content = Buffer.concat([Buffer.from(tables!.content), listUses, Buffer.from([5, 0, 0, 0, 16, 0, 0, 0])]);
  text!.content = file;
  return CFB.write(container, { type: "buffer" }) as Uint8Array;
}

/** With the days that a program in China writes: their formats stand in no file. */
function datedWorkbook(): Buffer {
  // 45413 is 2024-05-01, which is 121 days after the 45292 used above for New Year's Day.
  const cell = (z: string) => ({ t: "n", v: 45413, z }) as const;
  const sheet = { "!ref": "A1:C1", A1: cell("m/d/yy"), B1: cell("0.00"), C1: cell("0%") };
  const bytes = write({ SheetNames: ["账"], Sheets: { 账: sheet } }, { type: "buffer", bookType: "biff8" }) as Buffer;
  // The library writes `0.00` as format 2 and `0%` as format 9. Their records are turned into
  // formats 31 and 58, so all three cells must read as the same date although the file explains
  // neither number.
  for (const [from, to] of Object.entries({ 2: 31, 9: 58 })) {
    const look = (format: number) => Buffer.from([0xe0, 0, 20, 0, 0, 0, format, 0]);
    // The record is overwritten by one of the same length, so nothing after it moves.
    look(to).copy(bytes, bytes.indexOf(look(Number(from))));
  }
  return bytes;
}

/** Its font is crossed out, and its words have another one. */
function struckOldWorkbook(): Buffer {
  // Starts at B2, so the expected text must show an empty column A and row number 2.
  const sheet = { "!ref": "B2:C2", B2: { t: "s", v: "房租" }, C2: { t: "n", v: 5000, z: "#,##0.00" } } as const;
  const bytes = write({ SheetNames: ["账"], Sheets: { 账: sheet } }, { type: "buffer", bookType: "biff8" }) as Buffer;
  // The name of the first font serves as a landmark; the byte with its strike flag lies 14 bytes
  // before it.
  const font = bytes.indexOf(Buffer.from("Arial", "utf16le"));
  bytes[font - 14] = 8;
  const look = (format: number) => Buffer.from([0xe0, 0, 20, 0, 0, 0, format, 0]);
  // Moves each style with the general format from font 0 to font 1. A changed record no longer
  // matches the pattern, which ends the loop. The figure has another format and stays with the
  // struck font 0, so only 5,000.00 is marked.
  for (let at = bytes.indexOf(look(0)); at >= 0; at = bytes.indexOf(look(0))) bytes[at + 4] = 1;
  return bytes;
}

/** The library finds its way through a file whose table of positions is no longer true. */
const edited = (pdf: Buffer, from: string, to: string) => Buffer.from(pdf.toString().replace(from, to));
/** As browsers print Chinese: the font says of its letters that they are parts of letters. */
const printed = edited(
  edited(pdfWith("居民食用", "-"), "/Encoding /UniGB-UCS2-H", "/Encoding /UniGB-UCS2-H /ToUnicode 8 0 R"),
  "BT /F 12 Tf 50 750 Td <002d> Tj ET",
  `begincmap 1 begincodespacerange <0000> <ffff> endcodespacerange
    4 beginbfchar <5c45> <5c45> <6c11> <2ea0> <98df> <2edd> <7528> <2f64> endbfchar endcmap`,
);
const field = (entries: string) => `<< /Subtype /Widget /Rect [0 0 9 9] ${entries} >>`;
/**
 * Of six fields three must appear. The empty one, the password (flag 8192) and the box that is off
 * are left out. The choice is labelled with its `/TU` text and shows Beijing instead of the stored
 * `bj`. `/MediaBox` is written back at the end, for the annotations are put in front of it by
 * replacing it.
 */
const form = edited(
  edited(pdfWith("申请表"), "/Type /Catalog", "/Type /Catalog /AcroForm << /Fields [5 0 R] >>"),
  "/MediaBox",
  `/Annots [${[
    "/FT /Tx /T (#E5#A7#93#E5#90#8D) /V <FEFF5F204E09>",
    "/FT /Tx /T (empty)",
    "/FT /Tx /T (password) /Ff 8192 /V (secret)",
    "/FT /Ch /T (f1) /TU (city) /Opt [[(bj) (Beijing)]] /V (bj)",
    "/FT /Btn /T (agree) /V /Yes /AS /Yes /AP << /N << /Yes 6 0 R >> >>",
    "/FT /Btn /T (news) /V /Off /AS /Off /AP << /N << /Yes 6 0 R >> >>",
  ]
    .map(field)
    .join("")}] /MediaBox`,
);
/**
 * Only the text box and the comment with its author are expected. Left out are the hidden note
 * (`/F 2`), the highlight that merely repeats the words below it, and the link.
 */
const noted = pdfWith({
  line: "按月支付服务费。",
  notes: [
    `/Subtype /FreeText /Rect [0 0 9 9] /DA (/Helv 9 Tf) /Contents ${pdfText("另议")}`,
    `/Subtype /Text /Rect [0 0 9 9] /T ${pdfText("王芳")} /Contents ${pdfText("期限太长")}`,
    `/Subtype /Text /Rect [0 0 9 9] /F 2 /Contents ${pdfText("藏起来了")}`,
    // A mark over words that names them, as some programs make it.
    `/Subtype /Highlight /Rect [0 0 9 9] /Contents ${pdfText("服务费")}`,
    `/Subtype /Link /Rect [0 0 9 9] /Contents ${pdfText("打开")}`,
  ],
});
/**
 * Takes from the font what tells which character a code stands for. Such text must be refused as
 * garbled rather than passed on.
 */
const withoutCharacters = (pdf: Buffer) => edited(edited(pdf, "/UniGB-UCS2-H", "/Identity-H"), "(GB1)", "(Identity)");
const shapeNumbers = "Ă뺮˞Պʚ뻭Ǖʚդ뻟ƲŇ";

/**
 * A web page saved under a Word ending. Title, styles and the conditional comment must not show,
 * and the two paragraphs within one cell are joined by a space, so the row stays on one line.
 */
const exportedPage = `<html xmlns:w="urn:schemas-microsoft-com:office:word"><head><title>x</title><style>p {}</style></head>
<body><!--[if gte mso 9]><xml></xml><![endif]--><p>采购合同</p><table><tr><td><p>甲方</p></td><td><p>星河</p><p>公司</p></td></tr></table></body></html>`;
const xmlWorkbook = `<?xml version="1.0"?><Workbook xmlns="urn:schemas-microsoft-com:office:spreadsheet" xmlns:ss="urn:schemas-microsoft-com:office:spreadsheet"><Worksheet ss:Name="账"><Table><Row><Cell><Data ss:Type="String">房租</Data></Cell></Row></Table></Worksheet></Workbook>`;

// Name, content and expected text. The ending often does not fit the content on purpose: a web
// page as .xls, a zipped document as .doc, slides as .dps. In cut.log the last of 120 bytes is
// missing, so 39 characters remain whole and the fortieth becomes the replacement sign. In
// reaching.xls, cells that span rows or columns leave empty places, so that the figures stay under
// their headings.
test.each<[string, string | Uint8Array, string]>([
  ["a.TXT", "\ufeff你好", "你好"],
  ["gbk.csv", Buffer.from("c4e3bac32ccac0bde7", "hex"), "你好,世界"],
  ["utf16.txt", Buffer.from("\ufeff你好", "utf16le"), "你好"],
  ["cut.log", Buffer.from("长".repeat(40)).subarray(0, -1), `${"长".repeat(39)}\ufffd`],
  [".gitignore", "dist", "dist"],
  ["a.pdf", pdfWith("第一页", "第二页"), "第一页\n\n第二页"],
  ["printed.pdf", printed, "居民食用"],
  ["a.docx", word, "甲 & 乙\n左\t右"],
  [
    "a.xlsx",
    workbook,
    "# 账目\n\tA\tB\tC\tD\tE\tF\n1\t房租\t\t3\t2024-01-01\t6\t7\n[公式 C1：=1+2]\n[公式 E1：=C1*2]\n[公式 F1：=E1+1]",
  ],
  [
    "合同.docx",
    contract,
    "[页眉] 编号 8\n\n第九条 租期\n第十条 [删除：30][新增：60]日[批注 王芳：太长]\n10.1 例外\n第十一条 附则\n" +
      "[隐藏：底价]\n\n[图表：收入]\n\t华东\n2024-08-01\t620\n\n\n立项\n验收",
  ],
  [
    "格式.xlsx",
    figures,
    "# 数\n\tA\tB\tC\tD\tE\tF\tG\tH\tI\n1\t8.5%\t¥0.3\t-$1200\t12.345千元\t000042\t36:00\t5\t-1234567.5\t2024-01-01",
  ],
  [
    "论文.docx",
    paper,
    "1.2×10⁻⁸，CO₂[3]，3-5±[脚注 1]\n$t=\\frac{a−b}{\\sqrt{n}}$\n$\\sum_{i=1}^{n} {x_{i}}^{2}$，$\\frac{1}{\\sqrt[3]{8}}$\n均值\t\tP\n\n[脚注 1] 双侧",
  ],
  ["底稿.xlsx", accounts, "# 底稿（隐藏）\n\tA\tB（隐藏）\n3\t1\t2\n5（隐藏）\t3\n[批注 A3：含税]"],
  ["a.dps", slides, "先\n[批注 李雷：换一张]\n[批注 王芳：好]\n\n后\n立项\n验收\n[批注 王芳：太快]"],
  ["old.xls", oldWorkbook, "# 账\n\tA\tB\n1\t房租\t3"],
  ["bank.xls", "<table><tr><td>账户</td><td>余额</td></tr><tr><td></td><td>3</td></tr></table>", "账户\t余额\n\t3"],
  ["xml.xls", xmlWorkbook, "# 账\n\tA\n1\t房租"],
  ["page.doc", exportedPage, "采购合同\n甲方\t星河 公司"],
  [
    "kept.doc",
    `MIME-Version: 1.0\nContent-Type: text/html; charset=utf-8\n\n${exportedPage}`,
    "采购合同\n甲方\t星河 公司",
  ],
  ["plain.wps", Buffer.from("\xb5\xda\xd2\xbb\xcc\xf5", "latin1"), "第一条"],
  [
    "old.ppt",
    oldSlides,
    "二〇二六年度工作汇报\n业务进展与成果\n团队建设与人才培养\n下一步计划：拓展海外市场\n\n关键指标\n收入同比增长 18.6%\n客户满意度 96 分",
  ],
  ["old-dates.et", datedWorkbook(), "# 账\n\tA\tB\tC\n1\t2024-05-01\t2024-05-01\t2024-05-01"],
  [
    "negotiated.doc",
    negotiatedWord(),
    "[删除：标题]\n[删除：甲][新增：乙]\n[划掉：一]\t[划掉：二]\n[划掉：三]\n5. [划掉：步骤]",
  ],
  [
    "struck.docx",
    zip({
      "word/document.xml": `<w:d><w:p>${struck("50")}${struck("00", "dstrike")}${run("4500 元")}${struck("整", 'strike w:val="0"')}</w:p></w:d>`,
    }),
    "[划掉：5000]4500 元整",
  ],
  [
    "struck.pptx",
    zip({
      "ppt/presentation.xml": "<p/>",
      "ppt/slides/slide1.xml": `<p><a:p><a:r><a:rPr strike="sngStrike"/><a:t>5000</a:t></a:r><a:r><a:rPr strike="noStrike"/><a:t>4500</a:t></a:r></a:p></p>`,
    }),
    "[划掉：5000]4500",
  ],
  ["struck.xlsx", struckWorkbook, "# 账\n\tA\tB\tC\n1\t[划掉：5000]4500\t[划掉：3]\t[划掉：5000]4500"],
  ["struck.xls", struckOldWorkbook(), "# 账\n\tA\tB\tC\n2\t\t房租\t[划掉：5,000.00]"],
  ["struck.ods", struckOpenDocument, "[划掉：5000]4500\t[划掉：3]\t\t5"],
  ["proposed.odt", proposedOpenDocument, "付款[删除：30][新增：60]日"],
  [
    "reaching.xls",
    `<table><thead><tr><th rowspan=2>地区<th colspan=2>2025<th>备注<tr><th>收入<th>利润<tbody><tr><td rowspan="0">华东<td>5<td>1<tr><td>7<td>2</table>`,
    "地区\t2025\t\t备注\n\t收入\t利润\n华东\t5\t1\n\t7\t2",
  ],
  [
    "struck.doc",
    `<html><p><s>50</s><strike>00</strike>4500 <del>元</del><ins>美元</ins><span style="text-decoration: line-through">整</span></p></html>`,
    "[划掉：5000]4500 [删除：元][新增：美元][划掉：整]",
  ],
  ["a.odt", zip({ "content.xml": "<d><t:h>题</t:h> <t:p>a<t:s/><t:span>b</t:span></t:p></d>" }), "题\na b"],
  [
    "fields.odt",
    zip({
      "content.xml": `<d><t:p>表<t:sequence>3</t:sequence>，<t:date t:fixed="true">五月一日</t:date>，见<t:bookmark-ref>第二章</t:bookmark-ref
        ><o:annotation><dc:creator>李雷</dc:creator><dc:date>2026-05-01</dc:date><t:p>太早</t:p></o:annotation></t:p></d>`,
    }),
    "表3，五月一日，见第二章太早",
  ],
  [
    "powers.odt",
    zip({
      "content.xml": `<d><s:style style:name="T1"><s:t style:text-position="super 58%"/></s:style><t:p>10<t:span text:style-name="T1">8</t:span></t:p></d>`,
    }),
    "10⁸",
  ],
  ["guided.odt", guidedOpenDocument, "在京"],
  [
    "formulas.odt",
    zip({
      "content.xml": `<d><t:p>由<d:object xlink:href="./Object 1"/>得<d:object xlink:href="./Object 2"/></t:p></d>`,
      "Object 1/content.xml": `<math><semantics><mrow><msub><mi>x</mi><mn>10</mn></msub><mo>=</mo><mfrac><mrow><mi>a</mi><mo>−</mo><mi>b</mi></mrow><msqrt><msup><mi>s</mi><mn>2</mn></msup></msqrt></mfrac>
        <mover><mi>σ</mi><mo>^</mo></mover><munderover><mo>∑</mo><mi>i</mi><mi>n</mi></munderover><mi>sin</mi><mi>t</mi></mrow><annotation>x</annotation></semantics></math>`,
      "Object 2/content.xml": "<d><t:p>图</t:p></d>",
    }),
    "由$x_{10}=\\frac{a−b}{\\sqrt{s^{2}}}\\hat{σ}\\sum_{i}^{n}\\sin t$得",
  ],
  ["form.pdf", form, "申请表\n[第 1 页表单中填写的内容]\n姓名：张三\ncity：Beijing\nagree：已勾选"],
  ["noted.pdf", noted, "按月支付服务费。\n[第 1 页上的文本框和批注]\n另议\n王芳：期限太长"],
  [
    "old.doc",
    oldWord,
    "我爱北京的“秋天”——很美。然后见链接\n结束\nName:\nAgree:  News:\n\n文本框内容\n\n脚注内容\n\n尾注内容",
  ],
  ["docx.doc", word, "甲 & 乙\n左\t右"],
  [
    "circled.docx",
    zip({
      "word/document.xml": String.raw`<w:d><w:p><w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText>eq \o\ac(○,2)</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>${run("付款")}</w:p></w:d>`,
    }),
    "②付款",
  ],
  ["rtf.doc", "{\\rtf1 Hello}", "Hello"],
])("reads %s", async (name, content, text) => {
  expect(await extractTextFromFile(fileWith(name, content))).toBe(text);
});

/**
 * Random bytes hardly compress, so the archive itself is ordinary: 400,000 bytes packed and
 * unpacked.
 */
const bomb = Buffer.from(zipSync({ "word/document.xml": randomBytes(400_000) }));
// Offset 24 of an entry in the zip's directory holds the unpacked size. The search runs from the
// end, where the directory is, and the entry now claims 300 million bytes; that claim is what
// leads to the refusal.
bomb.writeUInt32LE(300_000_000, bomb.lastIndexOf("PK\x01\x02") + 24);

// The reason is only a part of the expected message, as `toThrow` looks for the string within it.
// The last text is one character over the limit of five million.
test.each<[string, string | Uint8Array, string]>([
  ["a.zip", word, "不是文本文件"],
  ["scan.pdf", pdfWith(""), "PDF 附件没有可提取的文本（不含 OCR）"],
  ["garbled.pdf", withoutCharacters(pdfWith(shapeNumbers)), "乱码"],
  ["torn.pdf", "%PDF-1.4 …", "PDF 附件已损坏"],
  ["torn.docx", word.subarray(0, 60), "文档已损坏"],
  ["bomb.docx", bomb, "文档解压后过大"],
  ["entity.docx", zip({ "word/document.xml": '<!DOCTYPE t [<!ENTITY a SYSTEM "/etc/passwd">]><t>&a;</t>' }), "已损坏"],
  ["a.doc", "none of its kind\0\x01", "无法解析这个 Word/WPS 文档"],
  ["a.et", Buffer.from("\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1native\0\x01", "latin1"), "暂不支持解析 .et 原生格式"],
  ["fonts.rtf", "{\\rtf1{\\fonttbl{\\f0 Arial;}}}", "RTF 文档解析后内容为空"],
  ["endless.txt", "x".repeat(5_000_001), "文本超过 500 万字符"],
])("refuses %s", async (name, content, reason) => {
  await expect(extractTextFromFile(fileWith(name, content))).rejects.toThrow(reason);
});

test.each([
  ["{\\rtf1{\\fonttbl{\\f0 Arial;}}Hello \\par\r\n World{\\*\\note hidden}}", "Hello\nWorld"],
  ["{\\u20320?\\uc2\\u-28212\\'b9\\'fd\\uc0\\u22909  a}", "你里好 a"],
  ["{\\rtf1{\\uc2 \\u21517\\'c3\\'fb}\\u23383?\\u20013?}", "名字中"],
  ["{\\rtf1 a {\\object\\objemb{\\*\\objclass Equation.DSMT4}{\\*\\objdata 01}}b}", "a [公式图片]b"],
  ["{\\rtf1\\ansicpg936 \\'c4\\'e3\\'ba\\'c3\\tab\\{x\\}}", "你好\t{x}"],
  ["caf\\'e9", "café"],
  [
    String.raw`{\ansicpg1252\deff1{\fonttbl{\f0\fcharset0 A;}{\f1\fcharset134 B;}{\f2\fcharset204 C;}}\'c4\'e3{\f2\'df}\'ba\'c3\f0\'e9\plain\'b0\'a1}`,
    "你Я好é啊",
  ],
  [String.raw`{{\fonttbl\f0\fcharset0 A;\f1\fcharset136 B;}\f0\dbch\af1\'a7\'41\hich\af0\'e9}`, "你é"],
  [String.raw`{\ansicpg936{\fonttbl{\f0\fcharset0 A;}}\f0 caf\'e9s\par\ldblquote\'c4\'e3\rdblquote}`, "cafés\n“你”"],
  [String.raw`{10{\super 8}{\deleted 5}{\sub k}3\_5}`, "10⁸[删除：5]_(k)3-5"],
  [String.raw`{\strike 50\striked1 00\strike0\striked0 45{\revised 00}}`, "[划掉：5000]45[新增：00]"],
  [String.raw`{a{\field{\*\fldinst{EQ \\* jc2 \\o\\ad(\\s\\up 9(}{ni}{),}{\u20320?)}}{\fldrslt}}b}`, "a你b"],
  [
    String.raw`{a{\footnote note}{\field{\*\fldinst PAGE}{\fldrslt 1}}{\*\shpinst{\sp x}{\shptxt box}}}`,
    "a1\n\nnote\n\nbox",
  ],
])("RTF %s", (source, text) => expect(rtfToPlainText(source)).toBe(text));

const program = join(folder, "reader.mjs");
beforeAll(async () => {
  // Node is started on a finished file, so the TypeScript is bundled first. The external packages
  // stay imports, and are looked up from the folder of the bundle.
  await build({
    entryPoints: [join(import.meta.dirname, "reader-program.ts")],
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    external: ["pdfjs-dist", "word-extractor", "saxes", "fflate"],
  });
});

test("a deck is audited within the same limits", async () => {
  const { auditPptxFile } = createDocumentReader({ program });
  // The ending in capitals checks that it is compared in lower case. Only the first slide has a
  // picture, the `a:blip`.
  const deck = fileWith(
    "a.PPTX",
    zip({ "ppt/slides/slide1.xml": "<a:blip/>", "ppt/slides/slide2.xml": "", "ppt/media/a.png": "" }),
  );
  // The plan asks for a real picture on both slides, so just the second one gives a reason for
  // revision.
  const slides = [1, 2].map((slideNumber) => ({ slideNumber, slidePurpose: "", heroVisual: "real_image" as const }));
  expect(await auditPptxFile(deck)).toMatchObject({
    filePath: deck,
    slideCount: 2,
    mediaCount: 1,
    needsRevision: false,
  });
  expect((await auditPptxFile(deck, { deckIntent: "", slides })).reasons).toEqual([
    "第 2 页：视觉计划要求真实图片，但该页未嵌入图片",
  ]);

  // There is no such file either, but the ending is checked first and decides the message.
  await expect(auditPptxFile("a.ppt")).rejects.toThrow("仅支持审计 .pptx 文件");
  await expect(auditPptxFile("none.pptx")).rejects.toThrow(`PPT 文件不存在: ${resolve("none.pptx")}`);
  // Here the process itself runs through and answers with a refusal, which the reader throws as an
  // error.
  await expect(auditPptxFile(fileWith("torn.pptx", "PK"))).rejects.toThrow("文档已损坏");
  await expect(auditPptxFile(fileWith("bomb.pptx", bomb))).rejects.toThrow("文档解压后过大");
});

test("a document is read in a process of its own, within limits", async () => {
  const path = fileWith("long.pdf", pdfWith(...Array<string>(300).fill("页")));
  // Each call makes a new reader. A shared one would remember the first outcome and answer the
  // later calls without meeting their limits.
  const read = (limits = {}) => createDocumentReader({ program, ...limits }).extractText(path);
  // 300 pages of one character, with two line breaks between neighbours: 300 + 299 × 2 = 898.
  expect(await read()).toHaveLength(300 * 3 - 2);
  // A process that ends without a result and was not stopped for its time is taken as a document
  // too large.
  await expect(read({ memoryLimitBytes: 1 })).rejects.toThrow("文档过大或过于复杂");
  // 20 ms are over before the document has been read, so the process is interrupted by the
  // timeout.
  await expect(read({ timeLimitMs: 20 })).rejects.toThrow("文档解析超时");
});

test("a file is read once for as long as it stays the same", async () => {
  const runs = join(folder, "runs");
  // Takes the place of the reader's program: every start adds one x to a file, and the printed
  // JSON is a valid outcome. The ending .cjs allows `require`.
  const counting = `require("fs").appendFileSync(${JSON.stringify(runs)}, "x"); console.log('{"text":""}');`;
  const { extractText } = createDocumentReader({ program: fileWith("counting.cjs", counting) });
  const path = fileWith("same.txt", "a");
  // Both calls have the same key while nothing is remembered yet, so the second joins the reading
  // under way.
  await Promise.all([extractText(path), extractText(path)]);
  // This one comes after the reading has ended and is answered from the kept outcomes. One x
  // therefore stands for three calls.
  await extractText(path);
  expect(readFileSync(runs, "utf8")).toBe("x");
  // Same path, other content: the file's stamp is part of the key, so the kept outcome no longer
  // fits and a second process starts.
  await extractText(fileWith("same.txt", "changed"));
  expect(readFileSync(runs, "utf8")).toBe("xx");
});
