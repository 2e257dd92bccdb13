/*
 * Puts five small documents into a session's working folder, has a scripted agent link to them in
 * one reply, and opens each from its chip to check what the preview shows. The two helpers make
 * formats that are easier to build than to store: a wrapped font and a zipped invoice. The test is
 * one long sequence in one window. Files are written and the reply is scripted before the question
 * is sent, and each block works on the preview that the `open` before it brought up.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { gunzipSync } from "node:zlib";
import { strToU8, zipSync } from "fflate";
import { expect } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { pdfText, pdfWith } from "../tools/sample-files/pdf";
import { askAgent, reply } from "./frame/agent";
import { test } from "./frame/test";

/** As it was wrapped for old browsers, each byte changed. */
function wrapped(font: Buffer): Buffer {
  // The length at offset 4 is that of the font alone, without these 120 bytes. What is not written
  // stays zero, as `Buffer.alloc` fills it.
  const header = Buffer.alloc(120);
  header.writeUInt32LE(font.length, 4);
  header.writeUInt32LE(0x10000000, 12);
  // XOR with one fixed byte undoes itself: 0x00 is stored as 0x50, and 0x50 changed once more is
  // 0x00 again.
  return Buffer.concat([header, font.map((byte) => byte ^ 0x50)]);
}

/** OFD with one sign on each page. */
function invoice(...pages: string[]): Uint8Array {
  // The sign goes into the XML unescaped, so it must hold no `<` or `&`.
  const text = (sign: string) =>
    `<Page><Layer><TextObject Boundary="90 50 20 20"><TextCode X="1" Y="9">${sign}</TextCode></TextObject></Layer></Page>`;
  // The index is both the page's ID and its file name, so the first page is found in `0.xml`. The
  // keys added to `parts` below have to follow the same pattern.
  const list = pages.map((_, index) => `<Page ID="${index}" BaseLoc="${index}.xml"/>`).join("");
  const parts = {
    "OFD.xml": "<OFD><DocRoot>D.xml</DocRoot></OFD>",
    "D.xml": `<Document><PageArea><PhysicalBox>0 0 210 140</PhysicalBox></PageArea><Pages>${list}</Pages></Document>`,
    ...Object.fromEntries(pages.map((sign, index) => [`${index}.xml`, text(sign)])),
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
}

test("a PDF, an invoice, an older Word document, a font and a model are looked at beside the conversation", async ({
  startAgent,
}) => {
  const { page, provider, cwd } = await startAgent();
  const fixtures = path.join(projectFolder, "packages/documents/src/fixtures");
  // The note hangs on the second page, and its words stand in no line of text. The search for 太长
  // further down can therefore have its one hit only here.
  const note = `/Subtype /Text /Rect [400 700 420 720] /Contents ${pdfText("期限太长")}`;
  writeFileSync(path.join(cwd, "制度.pdf"), pdfWith("第一页", { line: "第二页", notes: [note] }, "第三页"));
  writeFileSync(path.join(cwd, "发票.ofd"), invoice("甲", "乙", "丙", "丁"));
  writeFileSync(path.join(cwd, "表格.doc"), gunzipSync(readFileSync(path.join(fixtures, "table-and-list.doc.gz"))));
  const font = path.join(projectFolder, "node_modules/katex/dist/fonts/KaTeX_AMS-Regular.ttf");
  writeFileSync(path.join(cwd, "符号.eot"), wrapped(readFileSync(font)));
  // A model without a single triangle.
  writeFileSync(path.join(cwd, "零件.stl"), "solid\nendsolid\n");
  // The angle brackets keep a link whole even if the path has spaces in it.
  provider.play(
    reply({
      say: ["制度.pdf", "发票.ofd", "表格.doc", "符号.eot", "零件.stl"]
        .map((name) => `[${name}](<${path.join(cwd, name)}>)`)
        .join("\n\n"),
    }),
  );
  await askAgent(page, "有哪些文件？");
  // Matches the end of the path, so the folder in front of the name does not matter.
  const open = (name: string) => page.locator(`[data-file-chip$="/${name}"]`).click();

  await open("制度.pdf");
  // A click gives the focus to the text, and the keys go on scrolling it.
  await page.locator(".pdfViewer .page[data-loaded]").getByText("第一页").click();
  await page.keyboard.press("ArrowDown");
  const scrolled = () => page.getByRole("group", { name: "正文" }).evaluate(({ scrollTop }) => scrollTop);
  // One key press has to move the text, but only by a small step.
  await expect.poll(scrolled).toSatisfy((top) => top > 0 && top < 200);
  await page.getByRole("textbox", { name: "页码" }).fill("3");
  await page.keyboard.press("Enter");
  await page.locator(".pdfViewer .page[data-loaded]").getByText("第三页").waitFor();
  await page.keyboard.press("ControlOrMeta+F");
  await page.keyboard.type("太长");
  await page.getByText("1/1", { exact: true }).waitFor();
  await page.locator(".popupAnnotation").getByText("期限太长").waitFor();
  await page.keyboard.press("Escape");
  // What draws it brings styles along, and they are not for the window.
  expect(await page.evaluate(() => getComputedStyle(document.documentElement).colorScheme)).toBe("light");

  await open("发票.ofd");
  const sheet = page.locator(".paper").filter({ hasText: "丙" });
  await sheet.waitFor();
  await page.getByRole("textbox", { name: "页码" }).fill("3");
  await page.keyboard.press("Enter");
  const placeOfSheet = async () => (await sheet.boundingBox())!;
  // Near the top of the window means that the third sheet was scrolled to, not merely drawn
  // further down.
  await expect.poll(async () => (await placeOfSheet()).y).toBeLessThan(200);
  const { width } = await placeOfSheet();
  await page.getByRole("button", { name: "放大" }).click();
  await expect.poll(async () => (await placeOfSheet()).width).toBeGreaterThan(width);
  // Zooming changes the height of all that lies above, and the reader must still be on page 3
  // afterwards.
  await expect.poll(() => page.getByRole("textbox", { name: "页码" }).inputValue()).toBe("3");

  await open("表格.doc");
  const cell = page.getByRole("cell", { name: "三" });
  await cell.waitFor();
  expect(await cell.getAttribute("colspan")).toBe("2");

  await open("符号.eot");
  await page.frameLocator("iframe[aria-label=字体]").getByText("永字八法").waitFor();
  await open("零件.stl");
  // This one is empty, and many machines for tests draw no space.
  await page
    .frameLocator("iframe[aria-label=三维模型]")
    .getByText(/无法显示这个模型|画不出三维模型/)
    .waitFor();
});
