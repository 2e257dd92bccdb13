/*
 * Follows the data page of the settings from clean-up to automatic deletion, on a home that
 * already holds a living, an archived and a deleted session. At each step the files on disk are
 * compared with what the page says: nothing goes before the person agrees, and what belongs to the
 * living session stays. The old archived conversation goes only with the next start, so the
 * program is started twice on the same home.
 */
import { existsSync, mkdirSync, readFileSync, rmdirSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { usedHomeFiles } from "./frame/used-home";

/**
 * Finds a setting by its label and climbs two elements up, to what holds both the label and its
 * button.
 */
const rowOf = (page: Page, label: string) => page.getByText(label, { exact: true }).locator("xpath=../..");

test("a person sees what is left of a deleted session before it goes, and old archived conversations go when asked", async ({
  startRiziro,
}) => {
  const { files, living, archived, gone } = usedHomeFiles();
  const first = await startRiziro({ files });
  const page = await first.mainWindow();
  const at = (...names: string[]) => path.join(first.root, ...names);
  const work = at("agent-workspaces/default/sessions");

  // As while a package is being imported.
  mkdirSync(at("imports/package"), { recursive: true });
  await openSettings(page, "数据管理");
  await page.getByText("正在导入或导出备份，完成后才能清理。").waitFor();
  expect(await rowOf(page, "残留数据").getByRole("button", { name: "清理…" }).isDisabled()).toBe(true);
  rmdirSync(at("imports/package"));
  await page.getByRole("button", { name: "重新统计" }).click();

  await rowOf(page, "残留数据").getByRole("button", { name: "清理…" }).click();
  const question = page.getByRole("alertdialog");
  await question.getByText("文件检查点").waitFor();
  // The question is open but not answered yet, so the remains must still be there.
  expect(existsSync(path.join(work, gone))).toBe(true);
  await question.getByRole("button", { name: /^删除 \d+ KB$/ }).click();
  await page.getByText(/^已释放 7\d\d KB，删除了 3 项。$/).waitFor();
  // The folder of the living session stays and that of the deleted one goes.
  expect([living, gone].map((id) => existsSync(path.join(work, id)))).toEqual([true, false]);
  expect(existsSync(at("agent-workspaces/default/.riziro/memory/MEMORY.md"))).toBe(true);

  const compaction = rowOf(page, "整理会话记录");
  await compaction.getByRole("button", { name: "检查" }).click();
  await compaction.getByRole("button", { name: "整理 1 个文件" }).click();
  await page.getByText("已整理 1 个会话文件").waitFor();
  // Read without an encoding, so the length is in bytes.
  expect(readFileSync(at("agent-sessions", `${living}.jsonl`)).length).toBeLessThan(20_000);

  // None is old enough for this one, and they may become so by themselves.
  await page.getByRole("combobox", { name: "自动删除归档会话的对话" }).click();
  await page.getByRole("option", { name: "归档 365 天后" }).click();
  await question.getByText("7 天没有活动的会话会自动归档，到期后也会这样删除。").waitFor();
  // After the cancel the dialog has to be gone, because the same locator stands for the next one.
  await question.getByRole("button", { name: "取消" }).click();
  await question.waitFor({ state: "detached" });

  await page.getByRole("combobox", { name: "自动删除归档会话的对话" }).click();
  await page.getByRole("option", { name: "归档 30 天后" }).click();
  await question.getByText("现在已有 1 个归档会话满足条件").waitFor();
  await question.getByRole("button", { name: "以后自动删除" }).click();
  await question.waitFor({ state: "detached" });
  const log = at("agent-sessions", `${archived}.jsonl`);
  // Agreeing only sets the rule. The conversation is still there until the program starts again.
  expect(existsSync(log)).toBe(true);
  await first.stop();

  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  // Waits for the log line of the clean-up; looking for the file earlier could come too soon.
  await second.logged("MB 归档数据");
  expect(existsSync(log)).toBe(false);
  await returned.keyboard.press("Control+Shift+M");
  await returned.getByRole("button", { name: "已归档的会话" }).click();
  // The session is still listed under its title; only its conversation is gone, and the page says
  // so.
  await returned.getByRole("list", { name: "已归档的会话" }).getByText("去年的调研").click();
  await returned.getByText("对话内容已自动删除").waitFor();
});
