/*
 * Works through the session list as a person would, with menus, keys, dragging and search, on
 * sessions that are laid down as stored files before the app starts. The helpers turn the list and
 * the tabs into arrays of titles, so one comparison covers both content and order. Rows are found
 * by title, which means that each rename changes the key for the steps after it. The first test
 * ends by restarting on the same home directory, where the outcome of its earlier steps has to
 * reappear.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { sessionInFront, turnHasEnded } from "./frame/agent";
import { composerOf, editorOf, messagesOf } from "./frame/chat";
import { storedSessionFiles } from "./frame/stored-sessions";
import { dragBefore } from "./frame/drag";
import { test } from "./frame/test";

const list = (page: Page, name = "会话") => page.getByRole("list", { name, exact: true });
/**
 * Workspaces and sessions come as one flat array from top to bottom, so index 0 is a workspace and
 * index 1 its first session. allInnerTexts does not wait for anything, which is why callers poll.
 */
const lines = (page: Page, name?: string) => list(page, name).locator("[data-row-id] > .one-line").allInnerTexts();
/**
 * hasText matches part of a row's text, so the title given must occur in a single row for a click
 * to work.
 */
const row = (page: Page, title: string) => list(page).locator("[data-row-id]").filter({ hasText: title });
const tabs = (page: Page) => page.getByRole("tab").locator(".one-line").allInnerTexts();
const inFront = (page: Page) => page.getByRole("tab", { selected: true }).locator(".one-line").innerText();

async function choose(page: Page, title: string, entry: string): Promise<void> {
  await row(page, title).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

test("agent sessions are found, named, put away and deleted in their workspaces, and are back after a restart", async ({
  startAgent,
  startRiziro,
}) => {
  // The marker is message 372 of 400, far from both ends, so finding it later means opening the
  // session in its middle.
  const long = Array.from({ length: 400 }, (_, index) => (index === 371 ? "藏在中间的暗号" : `第 ${index} 句`));
  const homeFiles = storedSessionFiles([
    { title: "修测试", id: "first", messages: ["测试为什么失败？", "少了一个分号。"] },
    { title: "很长的会话", messages: long },
    { title: "没看过的", completedButUnconfirmed: true },
    ...[..."甲乙丙丁戊己庚辛壬癸"].map((name) => ({ title: `报表${name}`, workspace: "财务" })),
  ]);
  const { page, riziro, core } = await startAgent({ homeFiles });
  expect(await inFront(page)).toBe("修测试");
  await page.getByText("少了一个分号。").waitFor();

  // A workspace shows its newest sessions, and the rest on request.
  await expect.poll(() => lines(page)).toHaveLength(2 + 3 + 6);
  // Ten reports are stored, six are listed and four wait behind this button. With two workspace
  // rows and the three sessions of the default workspace that made the eleven lines above.
  await page.getByRole("button", { name: "显示更多（4）" }).click();
  await row(page, "报表癸").waitFor();
  // The left arrow folds the workspace, and its reports leave the list while its own row stays.
  await row(page, "财务").press("ArrowLeft");
  await expect.poll(() => lines(page)).toEqual(["默认工作区", "修测试", "很长的会话", "没看过的", "财务"]);

  // A look at an unread session is no reading of it; opening it is.
  const unread = list(page).getByRole("img", { name: "未读" });
  await row(page, "没看过的").hover();
  await page.getByLabel("对话预览").getByText("你好。").waitFor();
  expect(await unread.count()).toBe(1);
  await row(page, "没看过的").click();
  await unread.waitFor({ state: "detached" });
  await choose(page, "修测试", "标记为未读");
  await unread.waitFor();

  // A young session gets other titles by itself: who has opened the field and written nothing keeps them.
  await choose(page, "没看过的", "重命名");
  const field = page.getByRole("textbox", { name: "会话标题" });
  await field.waitFor();
  // The title changes underneath the open, untouched field. Enter must then close the field
  // without writing the old title back.
  await page.evaluate(async () => {
    const { id } = (await window.desktopAPI.listAgentSessions()).find(({ title }) => title === "没看过的")!;
    await window.desktopAPI.updateAgentSessionTitle(id, "自动的标题");
  });
  await expect.poll(() => inFront(page)).toBe("自动的标题");
  await field.press("Enter");
  await field.waitFor({ state: "detached" });
  await choose(page, "自动的标题", "重命名");
  await field.fill("看过了");
  await page.keyboard.press("Enter");
  await expect.poll(() => inFront(page)).toBe("看过了");
  await choose(page, "很长的会话", "置顶会话");
  // Index 0 is the workspace's own row, so a pinned session comes at index 1.
  await expect.poll(async () => (await lines(page))[1]).toBe("很长的会话");
  await choose(page, "看过了", "归档");
  await row(page, "看过了").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "已归档的会话" }).click();
  await expect.poll(() => lines(page, "已归档的会话")).toEqual(["看过了"]);
  await page.getByRole("button", { name: "返回会话列表" }).click();

  // Each mode comes back with the tab that it was left in; the search leads from one into the other.
  await page.keyboard.press("Control+Shift+M");
  await expect.poll(() => inFront(page)).toBe("新对话");
  await page.keyboard.press("Control+Shift+F");
  await page.getByRole("searchbox").fill("暗号");
  await page.getByRole("option", { name: /很长的会话/ }).click();
  await page.getByRole("tabpanel").getByText("藏在中间的暗号").waitFor();
  // Opening a hit in the middle must not draw all 400 messages.
  expect(await messagesOf(page).count()).toBeLessThan(100);
  await page.getByRole("button", { name: "Agent", exact: true, pressed: true }).waitFor();
  await page.keyboard.press("Control+Tab");
  await expect.poll(() => inFront(page)).toBe("新对话");
  await page.getByRole("button", { name: "Agent", exact: true }).click();
  await expect.poll(() => inFront(page)).toBe("很长的会话");

  // A new workspace opens its one draft, which is in no list before it has said something.
  const beforeId = await sessionInFront(page);
  await page.getByRole("button", { name: "新建项目" }).click();
  await page.getByRole("button", { name: "Riziro 托管目录" }).click();
  // 财务 is already taken by a stored workspace. The refusal leaves the dialog open, and the same
  // field is filled again.
  await page.getByRole("textbox", { name: "托管项目名称" }).fill("财务");
  await page.keyboard.press("Enter");
  await page.getByText("工作区名称「财务」已存在").waitFor();
  await page.getByRole("textbox", { name: "托管项目名称" }).fill("网站");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // Drafts share one title, so they are told apart by id.
  await expect.poll(() => sessionInFront(page)).not.toBe(beforeId);
  const draftId = await sessionInFront(page);
  await composerOf(page).fill("还没发出去的话");
  await choose(page, "网站", "重命名");
  await page.getByRole("textbox", { name: "项目名称" }).fill("官网");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "当前会话" }).click();
  // The draft is reachable here under the workspace's new name, though the session list does not
  // hold it yet.
  await list(page, "当前会话")
    .getByRole("button", { name: /^新 Agent 会话.*官网$/ })
    .waitFor();
  await page.getByRole("button", { name: "使用教程" }).click();
  await page.getByRole("heading", { name: "让 Agent 做事" }).waitFor();
  // Who has written in it gets another one, and finds it in the list.
  await page.getByRole("button", { name: "新建会话", exact: true }).click();
  await expect.poll(() => sessionInFront(page)).not.toBe(draftId);
  // Until the tutorial has gone, the keys are for that.
  await page.getByRole("heading", { name: "让 Agent 做事" }).waitFor({ state: "detached" });
  await page.keyboard.press("Control+W");
  // Another draft may bear the same title; the mark for unsent text picks the right one.
  await row(page, "新 Agent 会话")
    .filter({ has: page.getByLabel("输入框有未发送内容") })
    .click();
  await expect.poll(() => sessionInFront(page)).toBe(draftId);

  await riziro.stop();
  // The second start shares nothing with the first but the home directory, so what follows was
  // read back from there.
  const returned = await (await startRiziro({ home: riziro.home })).mainWindow();
  await expect.poll(() => editorOf(returned).innerText()).toBe("还没发出去的话");
  await expect
    .poll(() => tabs(returned))
    .toEqual(["草稿纸", "修测试", "看过了", "新对话", "很长的会话", "新 Agent 会话"]);
  // A Core has one draft for each workspace: the other one is a session like any.
  const other = core ? ["新 Agent 会话"] : [];
  // 看过了 is missing because it was archived, though its tab stays. 财务 shows no reports because it
  // is still folded, and 很长的会话 keeps its pinned place above 修测试.
  const listed = ["官网", ...other, "新 Agent 会话", "默认工作区", "很长的会话", "修测试", "财务"];
  await expect.poll(() => lines(returned)).toEqual(listed);
  await list(returned).getByRole("img", { name: "未读" }).waitFor();

  await choose(returned, "修测试", "删除会话");
  await returned.getByRole("button", { name: "删除", exact: true }).click();
  // The stored id "first" names the log file, so deleting the session can be checked on disk.
  await expect.poll(() => existsSync(path.join(riziro.root, "agent-sessions/first.jsonl"))).toBe(false);
  // Deleting a project takes its sessions along, and their tabs close with them.
  await choose(returned, "官网", "删除项目");
  await returned.getByRole("button", { name: "删除项目" }).click();
  await expect.poll(() => lines(returned)).toEqual(["默认工作区", "很长的会话", "财务"]);
  await expect.poll(() => tabs(returned)).toEqual(["草稿纸", "看过了", "新对话", "很长的会话"]);
});

test("workspaces are ordered and put away, unread marks go as the person has chosen, and an agent searches", async ({
  startAgent,
}) => {
  const homeFiles = storedSessionFiles([
    { title: "周报", id: "report", completedButUnconfirmed: true },
    { title: "首页", workspace: "网站", hoursAgo: 2 },
    { title: "账单", workspace: "财务", hoursAgo: 1 },
  ]);
  // With manual confirmation on, the mark stays on a session in front until the button is pressed.
  const { page, provider } = await startAgent({ homeFiles, settings: { manualReadConfirmEnabled: true } });
  const workspaces = () => list(page).locator("[data-riziro-navigation-item=project]").allInnerTexts();
  const unread = list(page).getByRole("img", { name: "未读" });

  await unread.waitFor();
  await page.getByRole("button", { name: "确认已读" }).click();
  await unread.waitFor({ state: "detached" });
  await page.evaluate(async () => {
    await window.desktopAPI.updateSettings({ manualReadConfirmEnabled: false });
    // As the settings tell it to all windows.
    new BroadcastChannel("app-settings").postMessage(null);
  });
  // 周报 must be out of sight before it is marked. Closing its tab with the middle button then
  // clears the mark without opening it.
  await row(page, "账单").click();
  await expect.poll(() => inFront(page)).toBe("账单");
  await choose(page, "周报", "标记为未读");
  await unread.waitFor();
  await page.getByRole("tab", { name: "周报" }).click({ button: "middle" });
  await unread.waitFor({ state: "detached" });

  await dragBefore(row(page, "财务"), row(page, "默认工作区"));
  await expect.poll(workspaces).toEqual(["财务", "默认工作区", "网站"]);
  await choose(page, "财务", "项目排序");
  await page.getByRole("menuitemradio", { name: "最近使用" }).click();
  // 周报 is stored without an age, 账单 is one hour old and 首页 two, which gives this order. That 账单
  // was opened a moment ago does not move 财务 up.
  await expect.poll(workspaces).toEqual(["默认工作区", "财务", "网站"]);
  // Moving up starts from the order on screen, so 网站 changes places with 财务.
  await choose(page, "网站", "上移");
  await expect.poll(workspaces).toEqual(["默认工作区", "网站", "财务"]);

  await choose(page, "网站", "收纳项目");
  await expect.poll(workspaces).toEqual(["默认工作区", "财务"]);
  await page.getByRole("button", { name: "已归档的会话" }).click();
  // A workspace that is put away brings its sessions into this list under its own row.
  await expect.poll(() => lines(page, "已归档的会话")).toEqual(["网站", "首页"]);
  await list(page, "已归档的会话").getByRole("button", { name: "网站", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "取出项目" }).click();
  await page.getByRole("button", { name: "返回会话列表" }).click();

  // The list changes under a press, and the click is still one on the row that was pressed.
  await row(page, "首页").hover();
  await page.mouse.down();
  // 周报 lies above the pressed row, so its going would slide other rows under the resting pointer.
  await page.evaluate(() => window.desktopAPI.toggleArchiveAgentSession("report"));
  // Waiting a frame gives the page the chance to draw the shorter list before the button is
  // released.
  await page.evaluate(() => new Promise(requestAnimationFrame));
  await page.mouse.up();
  await expect.poll(() => inFront(page)).toBe("首页");
  await row(page, "周报").waitFor({ state: "detached" });

  await page.keyboard.press("Control+Shift+F");
  await page.getByRole("searchbox").fill("上次说的分号");
  await page.getByRole("button", { name: "让 Agent 按语义搜索" }).click();
  await messagesOf(page, "user").filter({ hasText: "搜索会话历史：「上次说的分号」" }).waitFor();
  await turnHasEnded(page);
  // Serialized, a line break in the prompt becomes a backslash and an n. [^\\]* stops there, so
  // "report" has to stand in the same line as the list of ids. That session was archived above and
  // is still offered for the search.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toMatch(
    /上次说的分号.*~\/\.riziro\/agent-sessions\/ 目录下，仅限这些会话 ID：[^\\]*report/,
  );
});
