import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { gunzipSync } from "node:zlib";
import { expect } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { pdfWith } from "../tools/sample-files/pdf";
import { askAgent, reply } from "./frame/agent";
import { test } from "./frame/test";

test("a PDF and an older Word document are read beside the conversation", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent();
  const fixtures = path.join(projectFolder, "packages/core/src/documents/fixtures");
  writeFileSync(path.join(cwd, "制度.pdf"), pdfWith("第一页", "第二页", "第三页"));
  writeFileSync(path.join(cwd, "表格.doc"), gunzipSync(readFileSync(path.join(fixtures, "table-and-list.doc.gz"))));
  provider.play(
    reply({ say: ["制度.pdf", "表格.doc"].map((name) => `[${name}](<${path.join(cwd, name)}>)`).join("\n\n") }),
  );
  await askAgent(page, "有哪些文件？");
  const open = (name: string) => page.locator(`[data-file-chip$="/${name}"]`).click();

  await open("制度.pdf");
  await page.locator(".pdfViewer .page[data-loaded]").getByText("第一页").waitFor();
  await page.getByRole("textbox", { name: "页码" }).fill("3");
  await page.keyboard.press("Enter");
  await page.locator(".pdfViewer .page[data-loaded]").getByText("第三页").waitFor();

  await open("表格.doc");
  const cell = page.getByRole("cell", { name: "三" });
  await cell.waitFor();
  expect(await cell.getAttribute("colspan")).toBe("2");
});
