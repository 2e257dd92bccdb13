/*
 * Writes small files of many formats into a temporary folder and checks the HTML that `previewOf`
 * makes of them, and for some the text that `extractTextFromFile` gives. The inputs are built here
 * as strings, bytes or archives, or come compressed from the fixtures folder. `shown` writes a
 * file and evens out its HTML, so that expectations need not spell out pictures and styles. Inputs
 * that several tests use stand as constants between the tests, so the words shown and the words
 * extracted are checked on the same content.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { writePsdBuffer } from "ag-psd";
import { gunzipSync, zipSync } from "fflate";
import tiff from "utif2";
import { CFB, utils, write, type WorkSheet } from "@e965/xlsx";
import { afterAll, expect, test } from "vitest";
import { previewOf } from ".";
import { extractTextFromFile } from "../extract-text";

const folder = mkdtempSync(join(tmpdir(), "riziro-documents-"));
afterAll(() => rmSync(folder, { recursive: true }));
const fixture = (name: string) => gunzipSync(readFileSync(join(import.meta.dirname, "../fixtures", name)));
/**
 * Takes the parts by their path in the archive. `Buffer.from` stores their text as UTF-8.
 */
const zip = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, Buffer.from(xml)])));
/**
 * The ids count from 0 in the order of the targets: the first is "r0", the second "r1".
 */
const relations = (...targets: string[]) =>
  `<R>${targets.map((target, index) => `<Relationship Id="r${index}" Target="${target}"/>`).join("")}</R>`;

/**
 * Replaces picture data by "…" and removes `style` attributes, so expectations hold neither. A
 * test about sizes or styles has to call `previewOf` itself. The other fields of the result, such
 * as `text` and `failure`, pass through unchanged.
 */
async function shown(name: string, content: string | Uint8Array) {
  writeFileSync(join(folder, name), content);
  const { html, ...rest } = await previewOf(join(folder, name), name);
  return { ...rest, html: html.replace(/base64,[\w+/=]*/g, "…").replace(/ style="[^"]*"/g, "") };
}

test("a workbook keeps its rows, dates and truths, and names each cut", async () => {
  // DA is column 105 (4 × 26 + 1), beyond the 100 that are shown, so the 2 is cut and the notice
  // about columns appears.
  const wide = `<row><c r="A1"><v>1</v></c><c r="DA1"><v>2</v></c></row>`;
  const { html, text } = await shown(
    "a.xlsx",
    zip({
      "xl/workbook.xml": `<w><sheet name="一" r:id="r0"/><sheet name="无" r:id="none"/><sheet name="宽&amp;" id="r1"/></w>`,
      "xl/_rels/workbook.xml.rels": relations("a.xml", "b.xml"),
      "xl/styles.xml": `<s><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></s>`,
      "xl/a.xml": `<s><row><c r="A1" t="s"><v>abc</v></c><c r="B1" t="b"><v>1</v></c></row><row><c r="A2"><v> </v></c></row>
        <row><c r="A3" s="1"><v>45000.5</v></c><c r="B3" s="1"><v>45000</v></c></row></s>`,
      "xl/b.xml": `<s>${wide}</s>`,
    }),
  );
  // "abc" is no index into the shared strings, so A1 stays empty and leaves just its tab. The row
  // with a blank is left out, as is the sheet whose relation "none" does not exist. Style 1 makes
  // dates of the numbers: 45000 is 2023-03-15, and the half day of 45000.5 adds 12:00.
  expect(text).toBe("[一]\n\tTRUE\n2023-03-15 12:00\t2023-03-15\n[宽&]\n1");
  expect(html).toContain(`<div class="office-preview-notice">每行最多显示 100 列</div>`);
  // The heading is still 3 although the blank second row is left out of the text: rows keep the
  // number they have in the sheet.
  expect(html).toContain(`<th class="office-row-heading">3</th><td>2023-03-15 12:00</td><td>2023-03-15</td>`);
  expect(html).toContain("<h3>宽&#38;</h3>");
});

test.each(["biff8", "xlsb"] as const)(
  "a workbook of the older kinds (%s) names its cells as its program does",
  async (bookType) => {
    // The used range starts at B3 and row 4 has no cells. The expected table still begins with an
    // empty column A, and goes from heading 3 to heading 5. Day number 45413 is 2024/5/1, and
    // error code 7 is written as #DIV/0!.
    const sheet: WorkSheet = {
      "!ref": "B3:D5",
      B3: { t: "s", v: "到期" },
      D3: { t: "n", v: 45413, z: "m/d/yy" },
      C5: { t: "e", v: 7 },
    };
    const bytes = write({ SheetNames: ["账"], Sheets: { 账: sheet } }, { type: "buffer", bookType }) as Buffer;
    expect((await shown("old.xls", bytes)).html).toContain(
      `<th>D</th></tr></thead><tbody><tr><th class="office-row-heading">3</th><td></td><td>到期</td><td></td><td>2024/5/1</td></tr>` +
        `<tr><th class="office-row-heading">5</th><td></td><td></td><td>#DIV/0!</td><td></td></tr>`,
    );
  },
);

test("slides come in their order, by their numbers when the deck tells none", async () => {
  const slide = (...texts: string[]) => texts.map((text) => `<a:p><a:t>${text}</a:t></a:p>`).join("");
  const { html, text } = await shown(
    "a.pptx",
    zip({ "ppt/slides/slide10.xml": `<p>${slide("后")}</p>`, "ppt/slides/slide2.xml": `<p>${slide("先", "点")}</p>` }),
  );
  expect(text).toBe("幻灯片 1\n先\n点\n幻灯片 2\n后");
  expect(html).toContain(`<h3>后</h3><div class="office-empty">这页没有更多可提取文本</div>`);
});

test("a layered picture is shown as it looks", async () => {
  const data = new Uint8ClampedArray([255, 0, 0, 255, 0, 0, 255, 255]);
  const layered = { width: 2, height: 1, imageData: { width: 2, height: 1, data } };
  writeFileSync(join(folder, "a.psd"), writePsdBuffer(layered));
  const { html } = await previewOf(join(folder, "a.psd"), "a.psd");
  expect(html).toMatch(/^<div class="paper" style="--page-width:2px"><img alt="" src="data:image\/png;base64,/);
});

const mail = `From: =?UTF-8?B?5byg5LiJ?= <a@b.cn>\nSubject: hi\nContent-Type: text/html; charset=utf-8\n\n<p>正文</p>`;
const book = zip({
  "META-INF/container.xml": `<c><rootfile full-path="o/a.opf"/></c>`,
  "o/a.opf": `<p><item id="b" href="二.xhtml"/><item id="a" href="一.xhtml"/><itemref idref="a"/><itemref idref="b"/></p>`,
  "o/一.xhtml": "<html><head><title>x</title></head><body><p>第一章</p></body></html>",
  "o/二.xhtml": `<html><body><a href="一.xhtml">回</a></body></html>`,
});
const mindMap = zip({
  "content.json": `[{"rootTopic":{"title":"根","children":{"attached":[{"title":"枝"}]}}}]`,
});
const invoice = zip({
  "OFD.xml": "<o:OFD><o:DocRoot>D/Document.xml</o:DocRoot></o:OFD>",
  "D/Document.xml": `<o:Document><o:Pages><o:Page ID="1" BaseLoc="P.xml"/></o:Pages></o:Document>`,
  "D/P.xml": `<o:Page><o:Layer>${["发票号码", "2439"].map((text) => `<o:TextObject Boundary="1 1 9 9"><o:TextCode X="1" Y="3">${text}</o:TextCode></o:TextObject>`).join("")}</o:Layer></o:Page>`,
});
const printed = zipSync({
  "a.fdseq": Buffer.from(`<F><DocumentReference Source="/D/a.fdoc"/></F>`),
  "D/a.fdoc": Buffer.from(`<F><PageContent Source="P/1.fpage"/></F>`),
  "D/P/1.fpage": Buffer.from(
    `\ufeff<FixedPage Width="400" Height="200"><Canvas RenderTransform="1,0,0,1,5,5">
      <Glyphs OriginX="10" OriginY="20" FontRenderingEmSize="10" Fill="#FF112233" UnicodeString="{}合计" Indices=",100;"/>
      <Path Data="F1 M 0,0 L 9,9" Stroke="#80FF0000"/></Canvas></FixedPage>`,
    "utf16le",
  ),
});
/** A drawing for who has a program for it, and a picture for all others. */
function packedDrawing(): Buffer {
  const drawing = Buffer.from("%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 9 9\n0 0 5 5 rectfill showpage\n");
  const picture = Buffer.from(tiff.encodeImage(new Uint8Array(16).fill(255), 2, 2));
  const head = Buffer.alloc(30);
  head.writeUInt32BE(0xc5d0d3c6, 0);
  for (const [index, value] of [30, drawing.length, 0, 0, 30 + drawing.length, picture.length].entries()) {
    head.writeUInt32LE(value, 4 + index * 4);
  }
  return Buffer.concat([head, drawing, picture]);
}
const openSlides = zip({
  "styles.xml": `<d><style:page-layout style:name="L"><s:page-layout-properties fo:page-width="20cm" fo:page-height="10cm"/></style:page-layout>
    <style:master-page style:name="M" style:page-layout-name="L"/></d>`,
  "content.xml": `<d><o:body><d:page draw:master-page-name="M"><d:frame svg:x="2cm" svg:y="1cm" svg:width="10cm" svg:height="5cm"><t:p>字</t:p></d:frame></d:page></o:body></d>`,
});
const oldWorkbook = write(
  {
    SheetNames: ["账"],
    Sheets: {
      账: {
        ...utils.aoa_to_sheet([["房租", 3]]),
        "!ref": "A1:D1",
        C1: { t: "n", v: -88.5, z: "0.00;[Red]0.00" },
        D1: { t: "n", v: 123456, z: `0!.0,"万"` },
      },
    },
  },
  { type: "buffer", bookType: "biff8" },
) as Buffer;

/** As older versions of Outlook save it in China: in GBK, and the page without a word about that. */
function outlookLetter(): Uint8Array {
  const letter = CFB.utils.cfb_new();
  const codePage = Buffer.alloc(48);
  codePage.writeUInt32LE(0x3ffd0003, 32);
  codePage.writeUInt32LE(936, 40);
  CFB.utils.cfb_add(letter, "/__properties_version1.0", codePage);
  CFB.utils.cfb_add(letter, "/__substg1.0_0C1A001E", Buffer.from("\xcd\xf5\xb7\xbc", "latin1"));
  CFB.utils.cfb_add(letter, "/__substg1.0_10130102", Buffer.from("<p>\xb1\xa8\xbc\xdb</p>", "latin1"));
  return CFB.write(letter, { type: "buffer" }) as Uint8Array;
}

test.each<[string, string | Uint8Array, string]>([
  [
    "word.doc",
    fixture("table-and-list.doc.gz"),
    `<table><tr><td><p><span>一</span></p></td><td><p><span>二</span></p></td></tr><tr><td colspan="2"><p><span>三</span></p></td></tr></table><p>1. <span>步骤</span></p><p><img alt="" src="data:image/png;…"></p>`,
  ],
  ["rtf.doc", "{\\rtf1 Hello}", "<p>Hello</p>"],
  ["page.doc", "<html><p>网页</p></html>", "<p>网页</p>"],
  [
    "kept.doc",
    "MIME-Version: 1.0\nContent-Type: text/html; charset=utf-8\n\n<p>单个文件网页</p>",
    "<p>单个文件网页</p>",
  ],
  ["slides.ppt", fixture("two-slides.ppt.gz"), `<p>二〇二六年度工作汇报</p>`],
  ["slides.dps", fixture("two-slides.ppt.gz"), `<div class="slide-picture"><img alt="" src="data:image/png;…"></div>`],
  ["old.xls", oldWorkbook, `<td>房租</td><td>3</td><td>-88.50</td><td>12.3万</td>`],
  ["bank.xls", Buffer.from("<html><table><tr><td>\xd3\xe0\xb6\xee</td></tr></table>", "latin1"), "<td>余额</td>"],
  [
    "tabs.xls",
    Buffer.from("\xd5\xcb\xba\xc5\t\xd3\xe0\xb6\xee\n6222020200112233445\t1,234.50\n", "latin1"),
    '<td>账号</td><td>余额</td></tr><tr><th class="office-row-heading">2</th><td>6222020200112233445</td><td>1,234.50</td>',
  ],
  ["letter.msg", outlookLetter(), "<td>王芳</td></tr></table><p>报价</p>"],
  ["wps.et", oldWorkbook, `<td>房租</td><td>3</td>`],
  [
    "chart.odt",
    zip({
      "content.xml": `<d><o:body><t:p><d:frame><d:object xlink:href="./Object 1"/><d:image xlink:href="./Old"/></d:frame>后</t:p></o:body></d>`,
      "Object 1/content.xml": "<chart/>",
    }),
    `<p><span class="not-shown">这里的图表或图形不能预览</span>后</p>`,
  ],
  ["slides.odp", openSlides, `<section class="slide"><div class="slide-text"><div><p>字</p></div></div></section>`],
  [
    "flat.fodt",
    `<o><o:body><t:h t:outline-level="2">题</t:h><t:p>a<t:s/>b</t:p></o:body></o>`,
    "<h1>题</h1><p>a b</p>",
  ],
  [
    "paper.odt",
    zip({
      "content.xml": `<d><style:style style:name="T"><s:text-properties style:text-position="super 58%"/></style:style><o:body><t:p>10<t:span text:style-name="T">8</t:span><d:frame><d:object xlink:href="./Object 1"/><d:image xlink:href="a.png"/></d:frame></t:p></o:body></d>`,
      "Object 1/content.xml": `<math><semantics><msup><mi>x</mi><mn>2</mn></msup><annotation>x^2</annotation></semantics></math>`,
      "a.png": "\x89PNG",
    }),
    `<p>10<sup>8</sup><math displaystyle="true"><msup><mi>x</mi><mn>2</mn></msup></math></p>`,
  ],
  ["letter.eml", mail, "<td>张三 &#60;a@b.cn&#62;</td></tr></table><p>正文</p>"],
  [
    "silent.eml",
    Buffer.from("Subject: \xb1\xa8\xbc\xdb\nContent-Type: text/plain\n\n\xc4\xfa\xba\xc3", "latin1"),
    `<h2>报价</h2><table class="letter-head"></table><p>您好</p>`,
  ],
  ["letters.mbox", `From a\n${mail}\nFrom b\n${mail}`, "</article><hr><article>"],
  [
    "picture.jxl",
    Buffer.from("/woAcBBQXAgIAgEAOABLGIsVwklBHkBE//77AQ==", "base64"),
    `<div class="paper"><img alt="" src="data:image/png;…"></div>`,
  ],
  ["drawing.eps", packedDrawing(), `<div class="paper"><img alt="" src="data:image/png;…"></div>`],
  [
    "print.xps",
    printed,
    `<g transform="matrix(1 0 0 1 5 5)"><g><text x="10 20" y="20" font-size="10" font-family="sans-serif" fill="#112233FF" xml:space="preserve">合计</text></g><g><path d="M 0,0 L 9,9" fill="none" fill-rule="nonzero" stroke="#FF000080" stroke-width="1"/></g></g>`,
  ],
  ["book.epub", book, "<p>第一章</p><hr><a>回</a>"],
  ["map.xmind", mindMap, "<li>根<ul><li>枝</li></ul></li>"],
])("shows %s", async (name, content, html) => expect((await shown(name, content)).html).toContain(html));

test.each<[string, string | Uint8Array, string]>([
  ["letter.msg", outlookLetter(), "（无主题）\n发件人\t王芳\n报价"],
  ["letter.eml", mail, "hi\n发件人\t张三 <a@b.cn>\n正文"],
  ["book.epub", book, "第一章\n回"],
  ["map.xmind", mindMap, "根\n枝"],
  ["invoice.ofd", invoice, "发票号码\n2439"],
  ["print.oxps", printed, "合计"],
])("who reads %s gets the words that are shown", async (name, content, text) => {
  writeFileSync(join(folder, name), content);
  expect(await extractTextFromFile(join(folder, name))).toBe(text);
});

test("of what is odd the words are shown, and what cannot be read says why", async () => {
  const odd = zip({ "word/document.xml": "<w><w:p><w:t>字</w:t></w:p></w>" });
  expect(await shown("odd.xlsx", odd)).toMatchObject({
    html: `<div class="office-preview office-preview-spreadsheet"><div class="office-preview-title">odd.xlsx</div><p>字</p></div>`,
    failure: "文档已损坏或有密码保护，无法解析",
  });
  await expect(shown("torn.epub", "x")).rejects.toThrow("文档已损坏");
  await expect(shown("torn.ppt", Buffer.from("d0cf11e0a1b11ae1".padEnd(600, "0"), "hex"))).rejects.toThrow();
  await expect(shown("a.ofdx", "x")).rejects.toThrow("这种文件还不能预览");
});
