/*
 * Moves files between this computer and a Core's project in both directions, then clears what a
 * deleted chat left on the Core. Answers for the file dialogs are given to the picker before the
 * click that needs them, and results are checked on disk as well as on screen.
 */
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { writeFiles } from "../tools/sample-repository";
import { composerOf } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("files come to a Core and from it, and what deleted chats have left there goes when the person says so", async ({
  startAgent,
}) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, riziro, core, cwd } = await startAgent({
    onCore: true,
    environment: picker.environment,
    settings: { browserRiskAcknowledged: true },
    files: { "报告.txt": "写好了", "网页.html": "<title>季报</title>" },
  });
  await page.setViewportSize({ width: 1900, height: 900 });
  await page.keyboard.press("ControlOrMeta+Shift+B");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const saved = path.join(riziro.home, "存.txt");
  picker.answerNext(saved);
  await panel.getByRole("treeitem", { name: "报告.txt", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "保存到这台电脑…" }).click();
  await page.getByText("已保存“报告.txt”").waitFor();
  expect(readFileSync(saved, "utf8")).toBe("写好了");

  // An HTML file on the Core opens in the built-in browser, whose address field shows just the
  // file's name.
  await panel.getByRole("treeitem", { name: "网页.html", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "在内置浏览器中打开" }).click();
  await expect
    .poll(() => page.getByLabel("网址", { exact: true }).filter({ visible: true }).inputValue())
    .toBe("网页.html");
  // The browser tab has come to the front, and the upload below needs the composer of the agent
  // session.
  await page.locator("[data-tab-id]").filter({ hasText: "新 Agent 会话" }).click();

  const folder = path.join(riziro.home, "素材");
  writeFiles(folder, { "图/说明.md": "一", ".env": "KEY=1" });
  picker.answerNext(folder);
  await page.getByRole("button", { name: "添加文件或文件夹" }).click();
  await page.getByRole("menuitem", { name: "上传这台电脑上的文件夹" }).click();
  await composerOf(page).locator("[data-chip]").getByText("素材").waitFor();
  // The upload keeps the folder's inner path, but the hidden .env stays behind, so keys in such a
  // file do not travel to the Core.
  expect(["图/说明.md", ".env"].map((name) => existsSync(path.join(cwd, "素材", name)))).toEqual([true, false]);

  // No chat named gone was ever made here, so its attachments count as left over.
  const left = path.join(core!.root, "attachments/gone");
  mkdirSync(left, { recursive: true });
  writeFiles(left, { "a.txt": "四个字节" });
  await openSettings(page, "数据管理");
  await page.getByRole("button", { name: "预览", exact: true }).click();
  // The size counts bytes: four characters of three bytes each in UTF-8 make 12.
  await page.getByText("1 个文件，12 字节").waitFor();
  await page.getByRole("button", { name: "永久回收" }).click();
  // The first button only asks for confirmation, so the file must still exist until the second one
  // is pressed.
  expect(existsSync(path.join(left, "a.txt"))).toBe(true);
  await page.getByRole("button", { name: "确认永久删除" }).click();
  await page.getByText("已删除 1 个文件（逻辑大小 12 字节）。").waitFor();
  expect(existsSync(path.join(left, "a.txt"))).toBe(false);
});
