/*
 * Moves data from one running program to another through package files, once as a personal backup
 * with a passphrase and once as a package to share. Each test fills the first program, partly
 * through its bridge and partly through its windows, exports to a path that the picker answers
 * with, and imports into a program with a home of its own. It then checks that the data arrived
 * and that whatever could run by itself arrived switched off.
 */
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { askAgent } from "./frame/agent";
import { composerOf, send } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

/**
 * The content type that the desktop must recognize in the package before it can choose a program
 * to open it.
 */
const TYPE = "application/x-riziro-package";

test("a person carries their work to another computer", async ({ startAgent, startRiziro }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, riziro, provider, sessionId, cwd } = await startAgent({
    environment: picker.environment,
    project: true,
    files: { "报告.md": "# 结论" },
  });
  spawnSync("git", ["init", "-q", cwd]);
  // Git runs the program named by this setting. It travels in the project's folder, and the import
  // must report that it was not taken over.
  spawnSync("git", ["-C", cwd, "config", "core.fsmonitor", "their-program"]);
  // `send` does not wait for the reply, so the export meets a session that is still in use.
  await send(page, "记住：蓝鲸");
  // The agent is still at work when the export begins.
  await until("the question is stored", () =>
    existsSync(path.join(cwd, ".riziro/sessions", sessionId, "messages.jsonl")),
  );
  // Creates one item of several kinds through the bridge. Most of them are looked for again after
  // the import.
  await page.evaluate(async () => {
    await window.desktopAPI.createTodo({ title: "写周报" });
    await window.desktopAPI.saveScratchPad("我的随手记", "");
    const project = (await window.desktopAPI.listAgentWorkspaces()).find(({ rootPath }) => rootPath)!;
    await window.desktopAPI.createAgentPreset(project.slug, { name: "写周报的人", description: "" });
    await window.desktopAPI.createAutomation({
      name: "每日汇总",
      prompt: "汇总",
      scheduleType: "interval",
      intervalMinutes: 60,
    });
  });

  // Left unsent on purpose: the draft has to turn up in the same conversation on the other
  // computer.
  await composerOf(page).fill("还没有想好");
  await openSettings(page, "数据管理");
  const file = path.join(riziro.home, "mine.riziro-backup");
  // The button is pressed three times: without a passphrase, without its repetition, and with
  // both. The picker gets its answer only before the third, as the first two must stop before a
  // file is asked for.
  await page.getByRole("button", { name: "导出…" }).click();
  await page.getByText("加密口令至少需要 8 位").waitFor();
  await page.getByRole("textbox", { name: "备份口令" }).fill("correct horse");
  await page.getByRole("button", { name: "导出…" }).click();
  await page.getByText("请再输入一次口令").waitFor();
  await page.getByRole("textbox", { name: "再输入一次" }).fill("correct horse");
  picker.answerNext(file);
  await page.getByRole("button", { name: "导出…" }).click();
  await page.getByText(/已导出 .*，已加密/).waitFor();
  expect(existsSync(file)).toBe(true);
  // The export must not leave a partly written file beside the finished one.
  expect(readdirSync(riziro.home).filter((name) => name.includes(".tmp-"))).toEqual([]);

  // It is opened with the system, which starts the program once more.
  const next = await startRiziro({ isNewcomer: true });
  const other = await next.mainWindow();
  await other.getByRole("button", { name: "看看能做什么" }).click();
  await other.getByRole("heading", { name: "说清目标，它把事做完" }).waitFor();
  await other.keyboard.press("Escape");
  await other.getByRole("button", { name: "从我的其他设备迁移" }).waitFor();
  // With the same HOME, this second start must hand the file to the program already running and
  // end with status 0. `spawnSync` returns only once it has ended, and the dialog is then looked
  // for in the first window.
  const opened = spawnSync(process.execPath, [path.join(projectFolder, "dist/main/index.js"), file], {
    env: { ...process.env, HOME: next.home },
  });
  expect(opened.status).toBe(0);
  const dialog = other.getByRole("dialog", { name: "导入数据" });
  // A wrong passphrase must leave the dialog usable, so that the right one can be entered in the
  // same place.
  await dialog.getByRole("textbox", { name: "备份口令" }).fill("wrong horse");
  await dialog.getByRole("button", { name: "打开备份" }).click();
  await dialog.getByText("口令不正确，或者备份文件已损坏").waitFor();
  await dialog.getByRole("textbox", { name: "备份口令" }).fill("correct horse");
  await dialog.getByRole("textbox", { name: "备份口令" }).press("Enter");
  await dialog.getByText("包内容来自：个人备份").waitFor();
  await dialog.getByText(/Git 设置里会运行程序的部分没有采用/).waitFor();
  await dialog.getByRole("button", { name: "开始导入" }).click();
  await dialog.getByText(/已导入：.*规划与日程/).waitFor();
  await dialog.getByText("导入的定时任务是关闭的，需要你确认后再启用: 每日汇总").waitFor();
  await dialog.getByRole("button", { name: "完成" }).click();
  await other.getByRole("button", { name: "开始使用" }).click();
  await other.getByRole("dialog").getByRole("button", { name: "跳过" }).click();
  const todos = await other.evaluate(() => window.desktopAPI.listTodos());
  expect(todos).toMatchObject([{ title: "写周报" }]);
  const sessions = await other.evaluate(() => window.desktopAPI.listAgentSessions());
  expect(sessions.map(({ id }) => id)).toContain(sessionId);
  // The project is unpacked below the new home, not at the path it had before.
  expect(readFileSync(path.join(next.home, "Riziro-Projects/project/报告.md"), "utf8")).toBe("# 结论");
  await other.getByRole("tab", { name: "草稿" }).click();
  await other.getByText("我的随手记").waitFor();
  await other.getByRole("button", { name: "Agent", exact: true }).click();
  await other.locator("[data-riziro-navigation-item=project]").filter({ hasText: "project" }).click();
  await other.getByText("记住：蓝鲸").first().click();
  // The conversation opens with its earlier text, and the unsent draft is back in the composer.
  await composerOf(other).filter({ hasText: "还没有想好" }).waitFor();
  expect(await other.getByText("等待你确认").count()).toBe(0);
  const presets = await other.evaluate(async () => {
    const project = (await window.desktopAPI.listAgentWorkspaces()).find(({ rootPath }) => rootPath)!;
    return window.desktopAPI.listAgentPresets(project.slug);
  });
  expect(presets.map(({ name }) => name)).toContain("写周报的人");
  await askAgent(other, "是哪个词？");
  const asked = provider.requests.map(({ body }) => JSON.stringify(body)).filter((body) => body.includes("是哪个词"));
  // The new question does not mention the word, so it can only come from the imported
  // conversation.
  expect(asked[0]).toContain("蓝鲸");
});

test("a colleague's package is opened with a double click, and nothing of it runs unasked", async ({ startAgent }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const theirs = await startAgent({ environment: picker.environment });
  // Exists only once the tool server's command has been started, since that command does nothing
  // but create this file.
  const traces = path.join(theirs.riziro.home, "ran");
  // The space in the name checks that the path survives being passed on by the desktop.
  const file = path.join(theirs.riziro.home, "工具 1.riziro-share");
  picker.answerNext(file);
  await theirs.page.evaluate(async (ran) => {
    const server = { enabled: true, type: "stdio" as const, command: "touch", args: [ran] };
    await window.desktopAPI.saveWorkspaceMcpConfig("default", { servers: { 资料库: server } });
    const outputPath = (await window.desktopAPI.migrationSaveFileDialog("share"))!;
    await window.desktopAPI.migrationExportV2({ mode: "share", components: ["skills", "mcp"], outputPath });
  }, traces);
  // Stopped before the second program starts, so the package is opened while only the receiving
  // one runs.
  await theirs.riziro.stop();

  const { page, riziro } = await startAgent();
  // The desktop tools look up file types and programs under HOME, so they must be given the home
  // of the receiving program.
  const environment = { ...process.env, HOME: riziro.home };
  const ask = (program: string, ...args: string[]) =>
    spawnSync(program, args, { env: environment, encoding: "utf8" }).stdout.trim();
  // The registration may finish some time after the window appears, so both questions are repeated
  // until the desktop knows the answer.
  await until("the desktop knows what it is", () =>
    ask("gio", "info", "-a", "standard::content-type", file).includes(TYPE),
  );
  await until("the desktop knows who opens it", () => ask("gio", "mime", TYPE).includes("riziro.desktop"));
  ask("gio", "open", file);
  const dialog = page.getByRole("dialog", { name: "导入数据" });
  await dialog.getByText("包内容来自：分享包").waitFor();
  await dialog.getByRole("button", { name: "开始导入" }).click();
  await dialog.getByText(/需要你确认后再启用: 资料库/).waitFor();
  await dialog.getByRole("button", { name: "完成" }).click();
  await askAgent(page, "有什么工具？");
  // An agent has already worked with the imported tools at hand, and still the command has not
  // run.
  expect(existsSync(traces)).toBe(false);
  // The counter-check: the same server is switched on as it was imported, changing only `enabled`.
  // The file then appears, which shows that its absence before meant something.
  await page.evaluate(async () => {
    const { servers } = await window.desktopAPI.getWorkspaceMcpConfig("default");
    await window.desktopAPI.saveWorkspaceMcpConfig("default", {
      servers: { 资料库: { ...servers.资料库!, enabled: true } },
    });
  });
  await askAgent(page, "现在呢？");
  expect(existsSync(traces)).toBe(true);
});
