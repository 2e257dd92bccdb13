/*
 * Moves project folders about, through the dialogs and behind the program's back, and checks that
 * sessions, drafts and notes stay with their project. Folder choices come from a scripted picker,
 * whose answer has to be queued before the click that asks for it. The second test kills the host
 * in the middle of a copy and starts again on the same home, to see which folder the project still
 * belongs to.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { askAgent, bash, reply, sessionInFront } from "./frame/agent";
import { composerOf, editorOf, send } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";

const row = (page: Page, text: string) =>
  page.getByRole("list", { name: "会话", exact: true }).locator("[data-row-id]").filter({ hasText: text });

async function choose(page: Page, text: string, entry: string): Promise<void> {
  await row(page, text).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

test("a folder becomes a project, is moved, found again, removed and opened, and its session moves on", async ({
  startAgent,
}) => {
  const picker = createPicker();
  // Registered before the start of the program, so that the picker is ended even if that start
  // fails.
  onTestFinished(picker.end);
  const { page, riziro, provider } = await startAgent({ environment: picker.environment });
  const [first, second, outside] = ["官网", "搬家后", "资料"].map((name) => path.join(riziro.home, name));
  for (const folder of [path.join(first!, ".riziro"), outside!]) mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(first!, ".riziro/config.json"), JSON.stringify({ attachedDirectories: [outside] }));

  picker.answerNext(first!);
  await page.getByRole("button", { name: "新建项目" }).click();
  await page.getByRole("button", { name: "绑定项目文件夹" }).click();
  await page.getByText("已为「官网」生成 .riziro 配置").waitFor();

  // What it names outside itself waits for the person.
  const attached = () => page.evaluate(() => window.desktopAPI.getWorkspaceDirectories("workspace"));
  await page.getByRole("button", { name: "查看请求" }).click();
  // Read once instead of polled: the list has to be empty already while the request is on show,
  // before the switch is touched.
  expect(await attached()).toEqual([]);
  await page.getByRole("switch", { name: `允许 ${outside}` }).click();
  await expect.poll(attached).toEqual([outside]);
  await page.getByRole("button", { name: "完成" }).click();
  await page.getByRole("button", { name: "查看请求" }).waitFor({ state: "detached" });

  provider.play(reply(bash("echo 你好 > index.html")), reply({ say: "首页写好了" }));
  await askAgent(page, "写首页");
  expect(readFileSync(path.join(first!, "index.html"), "utf8")).toBe("你好\n");
  const id = await sessionInFront(page);
  // A fixed title gives the row a name by which the later steps find it.
  await page.evaluate((id) => window.desktopAPI.updateAgentSessionTitle(id, "做首页"), id);

  renameSync(first!, second!);
  // Whoever has moved it in a terminal learns of it with the next message.
  await send(page, "再加一页");
  picker.answerNext(second!);
  await page.getByRole("button", { name: "重新定位…" }).click();
  await page.getByText("项目已重新定位").waitFor();

  // The reply falls silent without ending, so a task is still running when the project is removed.
  // The warning about it depends on that.
  provider.play(reply({ say: "在写了" }, "silence"));
  await send(page, "慢慢写");
  await page.getByText("在写了").waitFor();
  // Left unsent on purpose: the last line looks for this draft after the project was removed and
  // opened again and the session has moved.
  await composerOf(page).fill("再加一页");
  await choose(page, "官网", "从 Riziro 移除");
  await page.getByText("正在进行的任务会中断。").waitFor();
  await page.getByRole("button", { name: "从 Riziro 移除" }).click();
  await row(page, "做首页").waitFor({ state: "detached" });
  picker.answerNext(second!);
  await page.getByRole("button", { name: "新建项目" }).click();
  await page.getByRole("button", { name: "打开已有项目" }).click();
  await page.getByText("已加入「官网」，沿用既有的 .riziro 配置").waitFor();

  await choose(page, "做首页", "迁移到其他工作区");
  await page.getByRole("combobox", { name: "目标工作区" }).click();
  await page.getByRole("option", { name: "默认工作区" }).click();
  await page.getByRole("button", { name: "确认迁移" }).click();
  await page.getByText("会话已迁移").waitFor();
  // The session has left the project's folder, so it was moved and not copied.
  expect(existsSync(path.join(second!, ".riziro/sessions", id))).toBe(false);
  await row(page, "做首页").click();
  await page.getByRole("tabpanel").getByText("首页写好了").waitFor();
  await expect.poll(() => editorOf(page).innerText()).toBe("再加一页");
});

test("a power cut while a project moves to a copy of its folder leaves it whole where it was", async ({
  startAgent,
  startRiziro,
}) => {
  const { page, provider, riziro, cwd, killHost } = await startAgent({ project: true });
  provider.play(reply({ say: "好" }));
  await askAgent(page, "第一句");
  const notes = (folder: string) => path.join(folder, ".riziro/memory");
  mkdirSync(path.join(notes(cwd), "5"), { recursive: true });
  writeFileSync(path.join(notes(cwd), "5/note.md"), "x");
  for (let count = 0; count < 4000; count++) writeFileSync(path.join(notes(cwd), `${count}.md`), "x");
  // Counted on disk, because the folder 5 stands beside 0.md to 3999.md and is an entry too.
  const total = readdirSync(notes(cwd)).length;
  const target = `${cwd}-copy`;
  // Here, among the others, the copy waits for a reader: it is never whole before the power is cut.
  const pipe = path.join(notes(target), "5/.copying.tmp");
  mkdirSync(path.dirname(pipe), { recursive: true });
  // Opening a named pipe for writing blocks until someone reads from it, which holds the copy for
  // as long as the test needs.
  execFileSync("mkfifo", [pipe]);
  await page.evaluate(async (rootPath) => {
    const { id } = (await window.desktopAPI.listAgentWorkspaces()).find((each) => each.rootPath)!;
    // Not waited for, since the move can't end while nobody reads the pipe.
    void window.desktopAPI.relocateProjectWorkspace({ id, rootPath });
  }, target);
  // Some notes have to be copied already, or the cut would come before the move has really begun.
  await expect.poll(() => existsSync(path.join(notes(target), "10.md")), { interval: 5 }).toBe(true);
  await killHost();
  // Makes sure that the cut fell in the middle; after a finished copy the checks below would prove
  // nothing.
  expect(readdirSync(notes(target)).length).toBeLessThan(total);
  // The second move would hang on the pipe as the first one did.
  rmSync(pipe);
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  const projectNow = () =>
    again.evaluate(async () => (await window.desktopAPI.listAgentWorkspaces()).find((each) => each.rootPath)!);
  const { id, rootPath } = await projectNow();
  expect(rootPath).toBe(cwd);
  await again.evaluate((input) => window.desktopAPI.relocateProjectWorkspace(input), { id, rootPath: target });
  expect((await projectNow()).rootPath).toBe(target);
  // The second move meets the half copy of the first. Equal counts show that it filled the gaps
  // and left nothing extra behind.
  expect(readdirSync(notes(target)).length).toBe(total);
});
