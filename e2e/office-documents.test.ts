/*
 * Puts Word, PowerPoint and Excel files into the agent's folder, has a scripted reply name them,
 * and opens each by a click on its name in that reply. The Word files are zipped from a few XML
 * parts, so a test decides exactly which tracked changes, comments, runs and page sizes they hold.
 * The viewer is judged by the text on the page, its find counter and zoom, and the clipboard.
 * Where an open view should follow a change, the file is written again without another click.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { utils, write } from "@e965/xlsx";
import { strToU8, zipSync } from "fflate";
import { expect } from "vitest";
import { pptxWith } from "../tools/sample-files/pptx";
import { askAgent, reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { test } from "./frame/test";

const word = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
/**
 * The root element declares the w prefix that everything inside it uses; without that the part
 * could not be parsed.
 */
const xml = (element: string, content: string) => `<w:${element} xmlns:w="${word}">${content}</w:${element}>`;
/**
 * Each result holds a single relationship. Both uses can be called r1, as an Id has to be unique
 * only within its own .rels part.
 */
const relation = (type: string, target: string) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1"
    Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/></Relationships>`;
const typed = (part: string, type: string) =>
  `<Override PartName="/word/${part}.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.${type}+xml"/>`;

/**
 * A reader goes from _rels/.rels to the document, and from the document's own .rels to the
 * comments, whose target is relative to word/. Both arguments go in as raw XML, unescaped, so they
 * must be well formed. Without comments the part is still there, but empty.
 */
function docxWith(body: string, comments = ""): Uint8Array {
  const parts = {
    "word/document.xml": xml("document", `<w:body>${body}</w:body>`),
    "word/comments.xml": xml("comments", comments),
    "word/_rels/document.xml.rels": relation("comments", "comments.xml"),
    "_rels/.rels": relation("officeDocument", "word/document.xml"),
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      ${typed("document", "document.main")}${typed("comments", "comments")}</Types>`,
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, content]) => [name, strToU8(content)])));
}

test("a deck keeps its reader's place while it is rewritten; a damaged document says so", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent({ files: { "坏了.docx": "不是文档" } });
  // Gives six slides, so 新的 makes the fourth say 新的第4张 and an empty title just 第4张. In this test
  // the name hides the write imported from xlsx.
  const write = (title: string) => {
    const slides = [1, 2, 3, 4, 5, 6].map((number) => ({ colour: "ffffff", text: `${title}第${number}张` }));
    writeFileSync(path.join(cwd, "汇报.pptx"), pptxWith(...slides));
  };
  write("");
  provider.play(reply({ say: "见 `汇报.pptx` 和 `坏了.docx`。" }));
  await askAgent(page, "看看");
  const message = messagesOf(page, "assistant").last();

  await message.getByText("汇报.pptx").click();
  const number = page.getByRole("textbox", { name: "页码" });
  await number.fill("4");
  await number.press("Enter");
  await page.getByText("第4张").waitFor();
  write("新的");
  await page.getByText("新的第4张").waitFor();
  // The new text has appeared by now, so the number tells where the reader stands in the rewritten
  // deck.
  await expect.poll(() => number.inputValue()).toBe("4");

  await page.getByText("新的第4张").click();
  await page.keyboard.press("ControlOrMeta+F");
  await page.keyboard.type("第6张");
  await page.getByText("1/1", { exact: true }).waitFor();
  await page.getByText("新的第6张").waitFor();

  await message.getByText("坏了.docx").click();
  await page.getByText("高保真预览失败：文件已损坏，或不是 Office 文件").waitFor();

  // This archive has only the document part, without relationships or content types, and its text
  // must still show. The view that reported the damage has to notice the new file by itself.
  const body = `<w:document xmlns:w="${word}"><w:body><w:p><w:r><w:t>残存的文字</w:t></w:r></w:p></w:body></w:document>`;
  writeFileSync(path.join(cwd, "坏了.docx"), zipSync({ "word/document.xml": strToU8(body) }));
  await page.getByText("残存的文字").waitFor();
});

test("what is proposed and remarked in a contract is seen beside what is agreed", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent({});
  const by = `w:id="1" w:author="王芳" w:date="2024-01-01T00:00:00Z"`;
  // The first sectPr sits inside a paragraph and ends the first section, an upright A4 sheet. The
  // annex after it lies on a sheet twice as wide, sized by the sectPr at the end of the body.
  const body = `<w:p><w:del ${by}><w:r><w:delText>三十</w:delText></w:r></w:del><w:ins ${by}><w:r><w:t>六十</w:t></w:r></w:ins>
    <w:commentRangeStart w:id="0"/><w:r><w:t>日内付款</w:t></w:r><w:commentRangeEnd w:id="0"/>
    <w:r><w:commentReference w:id="0"/></w:r></w:p>
    <w:p><w:pPr><w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr></w:pPr></w:p>
    <w:p><w:r><w:t>附件</w:t></w:r></w:p><w:sectPr><w:pgSz w:w="23811" w:h="16838"/></w:sectPr>`;
  const comment = `<w:comment w:id="0" w:author="李雷"><w:p><w:r><w:t>这个期限太长</w:t></w:r></w:p></w:comment>`;
  writeFileSync(path.join(cwd, "合同.docx"), docxWith(body, comment));
  provider.play(reply({ say: "见 `合同.docx`。" }));
  await askAgent(page, "看看");
  await messagesOf(page, "assistant").last().getByText("合同.docx").click();
  for (const words of ["三十", "六十", "这个期限太长"]) await page.getByText(words).first().waitFor();

  // A narrow view has no room for what stands beside the page.
  await page.getByRole("button", { name: "批注" }).click();
  // The right edge of the remark must lie within the window, so it can be read without scrolling
  // sideways.
  await expect
    .poll(() =>
      page
        .getByText("这个期限太长")
        .first()
        .evaluate((text) => text.getBoundingClientRect().right <= innerWidth),
    )
    .toBe(true);
  await page.getByRole("button", { name: "批注" }).click();

  // The wide sheet behind it does not make the contract small.
  const scale = page.getByText(/^\d+%$/).last();
  // Fitting the width may not change this percentage, which holds only if the contract already
  // stands at that scale.
  const before = await scale.textContent();
  await page.getByRole("button", { name: "适合宽度" }).click();
  expect(await scale.textContent()).toBe(before);

  // What stands beside the text is found, too.
  await page.getByText("附件").first().click();
  await page.keyboard.press("ControlOrMeta+F");
  await page.keyboard.type("期限太长");
  await page.getByText("1/1", { exact: true }).waitFor();
  await page.keyboard.press("Escape");

  // A copy has what would hold, and nothing that is crossed out.
  await page.keyboard.press("ControlOrMeta+A");
  await page.keyboard.press("ControlOrMeta+C");
  // The struck 三十 and the remark are left out, and the inserted 六十 is in. The empty paragraph that
  // carries the section break adds no blank line.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("六十日内付款\n附件");
});

test("a search asks the words and not how they are written, and all that is copied is the document", async ({
  startAgent,
}) => {
  const { page, provider, cwd } = await startAgent({});
  const run = (text: string, look = "") => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
  // The bracketed words are split over two runs, one of them bold, so a search for them has to
  // look across the boundary.
  const paragraphs = Array.from(
    { length: 120 },
    (_, index) => `<w:p>${run(`${index}. 总价`)}${run("（含", "<w:b/>")}${run("税）由甲方支付。")}</w:p>`,
  );
  writeFileSync(path.join(cwd, "报价.docx"), docxWith(paragraphs.join("")));
  provider.play(reply({ say: "见 `报价.docx`。" }));
  await askAgent(page, "看看");
  await messagesOf(page, "assistant").last().getByText("报价.docx").click();
  await page.getByText("由甲方支付").first().click();

  await page.keyboard.press("ControlOrMeta+F");
  // These brackets are half width and those in the file full width. One match in each paragraph
  // makes 120.
  await page.keyboard.type("(含税)");
  await page.getByText("1/120", { exact: true }).waitFor();
  // Going back from the first match leads round to the last.
  await page.keyboard.press("Shift+Enter");
  await page.getByText("120/120", { exact: true }).waitFor();
  // The last page is drawn, and shows it.
  await page.getByText("119. 总价").waitFor();
  await page.getByRole("button", { name: "正则表达式" }).click();
  // Matches 1 and 10 to 19, which makes 11. For that, ^ has to stand for the start of each
  // paragraph, not only of the document.
  await page.getByRole("textbox", { name: "在文件中查找" }).fill("^1.?\\. 总价");
  await page.getByText("1/11", { exact: true }).waitFor();
  // It would take hours, in which the window must stay usable.
  await page.getByRole("textbox", { name: "在文件中查找" }).fill("^(.+)+(.+)+(.+)+(.+)+(.+)+%");
  // No paragraph contains a %, so the nested repeats would try a vast number of ways to split a
  // line before failing.
  await page.getByText("表达式太费时").waitFor();
  // Leaves the search field first, where select all would take only the pattern.
  await page.keyboard.press("Escape");

  await page.keyboard.press("ControlOrMeta+A");
  await page.keyboard.press("ControlOrMeta+C");
  // The three runs join with nothing between them, each paragraph is one line, and no newline
  // follows the last.
  const written = Array.from({ length: 120 }, (_, index) => `${index}. 总价（含税）由甲方支付。`).join("\n");
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(written);
});

test("a sheet stays at the rows that are read when it is made smaller", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent();
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(Array.from({ length: 400 }, (_, index) => [`第 ${index + 1} 行`])));
  writeFileSync(path.join(cwd, "台账.xlsx"), write(book, { type: "buffer", bookType: "xlsx" }) as Buffer);
  provider.play(reply({ say: "见 `台账.xlsx`。" }));
  await askAgent(page, "看看");
  await messagesOf(page, "assistant").last().getByText("台账.xlsx").click();
  await page.getByLabel("单元格，用方向键移动").click();
  await page.keyboard.press("ControlOrMeta+F");
  // The cells have spaces around the number, as in 第 300 行, so the search must not mind their
  // absence here.
  await page.keyboard.type("第300行");
  await page.getByText("1/1", { exact: true }).waitFor();
  const found = page.locator("[data-found=active]");
  await found.waitFor();
  const scale = page.getByText(/^\d+%$/);
  // Each round waits for the percentage to change, so the four clicks are four separate steps
  // down.
  for (let press = 0; press < 4; press++) {
    const before = await scale.innerText();
    await page.getByRole("button", { name: "缩小" }).click();
    await expect.poll(() => scale.innerText()).not.toBe(before);
  }
  // The match must still be drawn after the last step, without another search.
  await found.waitFor();
});
