import { writeFileSync } from "node:fs";
import path from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect } from "vitest";
import { pptxWith } from "../tools/sample-files/pptx";
import { askAgent, reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { test } from "./frame/test";

const word = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

test("a deck keeps its reader's place while it is rewritten; a damaged document says so", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent({ files: { "坏了.docx": "不是文档" } });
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
  expect(await number.inputValue()).toBe("4");

  await page.getByText("新的第4张").click();
  await page.keyboard.press("ControlOrMeta+F");
  await page.keyboard.type("第6张");
  await page.getByText("1/1", { exact: true }).waitFor();
  await page.getByText("新的第6张").waitFor();

  await message.getByText("坏了.docx").click();
  await page.getByText("高保真预览失败：文件已损坏，或不是 Office 文件").waitFor();

  const body = `<w:document xmlns:w="${word}"><w:body><w:p><w:r><w:t>残存的文字</w:t></w:r></w:p></w:body></w:document>`;
  writeFileSync(path.join(cwd, "坏了.docx"), zipSync({ "word/document.xml": strToU8(body) }));
  await page.getByText("残存的文字").waitFor();
});
