import { readFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { commitFiles, writeFiles } from "../tools/sample-repository";
import { test } from "./frame/test";

test("a text is searched, changed and saved beside the agent, and nobody's words are lost", async ({ startAgent }) => {
  const { page, cwd } = await startAgent({ project: true });
  // Files, conversation and preview stand side by side.
  await page.setViewportSize({ width: 1900, height: 900 });
  commitFiles(cwd, { "notes.txt": "第一行\n第二行\n", "code.ts": "const before = 1;\n" });
  writeFiles(cwd, { "code.ts": "const after = 2;\n" });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const text = page.getByRole("textbox", { name: "notes.txt" });
  const openNotes = () => panel.getByRole("treeitem", { name: "notes.txt", exact: true }).click();

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await openNotes();
  await text.getByText("第二行").click();
  await page.keyboard.press("ControlOrMeta+f");
  await page.getByRole("textbox", { name: "在文件中查找" }).fill("行");
  await page.getByRole("status").filter({ hasText: "/2" }).waitFor();
  await page.keyboard.press("Escape");

  await text.getByText("第二行").click();
  await page.keyboard.press("End");
  await page.keyboard.type("，我写的");
  await page.getByRole("button", { name: "保存", exact: true }).waitFor();
  writeFiles(cwd, { "notes.txt": "Agent 写的\n" });
  await page.getByText("这个文件已在别处改动").waitFor();
  await page.getByRole("button", { name: "关闭 notes.txt" }).click();
  await openNotes();
  await text.getByText("第二行，我写的").waitFor();
  await page.getByRole("button", { name: "保存", exact: true }).click();
  await page.getByRole("button", { name: "用我的内容覆盖" }).click();
  await expect.poll(() => readFileSync(path.join(cwd, "notes.txt"), "utf8")).toBe("第一行\n第二行，我写的\n");
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "保存", exact: true }).waitFor({ state: "detached" });

  await panel.getByRole("button", { name: "改动", exact: true }).click();
  await panel.getByRole("button", { name: "code.ts" }).click();
  await page.getByText("const after = 2;").waitFor();
});
