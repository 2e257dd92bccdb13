import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { focused } from "./frame/keyboard";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import { test } from "./frame/test";

const list = (page: Page, name: "对话" | "已归档的对话" | "当前会话") => page.getByRole("list", { name, exact: true });
const titles = (page: Page, name: Parameters<typeof list>[1]) =>
  list(page, name).locator("[data-conversation-id]").allInnerTexts();
const row = (page: Page, title: string) => list(page, "对话").getByRole("button", { name: title, exact: true });
const threeConversations = () => homeWithOpenConversations(["甲", "乙", "丙"].map((title) => ({ title })));

async function choose(page: Page, title: string, entry: string): Promise<void> {
  await row(page, title).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

test("conversations are created, renamed, pinned, archived, found and deleted with the mouse", async ({
  startRiziro,
}) => {
  const home = threeConversations();
  const first = await startRiziro({ home });
  const page = await first.mainWindow();
  await expect.poll(() => titles(page, "对话")).toEqual(["丙", "乙", "甲"]);

  await page.getByRole("button", { name: "新建对话" }).click();
  await expect.poll(() => titles(page, "对话")).toHaveLength(4);
  await list(page, "对话").locator("[aria-current=true]").dblclick();
  await page.keyboard.type("周报");
  await page.keyboard.press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["周报", "丙", "乙", "甲"]);

  await choose(page, "甲", "置顶对话");
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报", "丙", "乙"]);

  await row(page, "乙").hover();
  await page.getByRole("button", { name: "归档", exact: true }).click();
  await page.getByRole("button", { name: "再次点击确认归档" }).click();
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报", "丙"]);
  await page.getByRole("button", { name: "已归档的对话" }).click();
  await expect.poll(() => titles(page, "已归档的对话")).toEqual(["乙"]);
  await page.getByRole("button", { name: "返回对话列表" }).click();

  await choose(page, "丙", "删除对话");
  await page.getByRole("button", { name: "取消" }).click();
  await choose(page, "丙", "删除对话");
  await page.getByRole("button", { name: "删除", exact: true }).click();
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报"]);
  expect(await page.getByRole("tab").allInnerTexts()).not.toContain("丙");

  const handle = page.getByRole("separator", { name: "侧边栏宽度" });
  const { x, y } = (await handle.boundingBox())!;
  await page.mouse.move(x + 4, y + 300);
  await page.mouse.down();
  await page.mouse.move(x + 64, y + 300, { steps: 4 });
  await page.mouse.up();
  const width = await handle.getAttribute("aria-valuenow");
  expect(Number(width)).toBeGreaterThan(290);
  await first.stop();

  const returned = await (await startRiziro({ home })).mainWindow();
  await expect.poll(() => titles(returned, "对话")).toEqual(["甲", "周报"]);
  expect(await returned.getByRole("separator", { name: "侧边栏宽度" }).getAttribute("aria-valuenow")).toBe(width);
});

test("the same by keyboard alone", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await expect.poll(() => titles(page, "对话")).toHaveLength(3);
  await press("Control+n");
  await expect.poll(() => titles(page, "对话")).toHaveLength(4);
  await press("F2");
  await page.getByRole("textbox", { name: "会话标题" }).waitFor();
  await page.keyboard.type("周报");
  await press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["周报", "丙", "乙", "甲"]);

  await row(page, "周报").focus();
  await press("ArrowDown", "ArrowDown");
  expect(await focused(page)).toBe("乙");
  await press("Shift+F10");
  await page.getByRole("menuitem", { name: "置顶对话" }).waitFor();
  await press("ArrowDown", "Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报", "丙", "甲"]);
  expect(await focused(page)).toBe("乙");

  // Enter does what the button with the focus says.
  await press("ArrowDown", "ArrowDown", "Control+Delete");
  await page.getByRole("alertdialog").waitFor();
  await press("Shift+Tab", "Enter");
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  expect(await titles(page, "对话")).toHaveLength(4);
  await expect.poll(() => focused(page)).toBe("丙");
  await press("Control+Delete");
  await page.getByRole("alertdialog").waitFor();
  await press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报", "甲"]);
  await expect.poll(() => focused(page)).toBe("甲");

  await press("Control+Shift+f");
  await page.getByRole("searchbox").waitFor();
  await page.keyboard.type("周报");
  await page.getByRole("option", { name: "周报" }).waitFor();
  await press("Enter");
  await expect.poll(() => page.getByRole("tab", { selected: true }).innerText()).toBe("周报");

  await press("Control+b");
  await expect.poll(() => list(page, "对话").count()).toBe(0);
});

test("open conversations are put in order, and their tabs with them", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  await expect.poll(() => titles(page, "当前会话")).toEqual(["甲", "乙", "丙"]);
  const open = list(page, "当前会话").getByRole("listitem");
  await open.last().hover();
  await open
    .last()
    .locator("[data-riziro-reorder-handle]")
    .dragTo(open.first(), { targetPosition: { x: 60, y: 4 } });
  await expect.poll(() => titles(page, "当前会话")).toEqual(["丙", "甲", "乙"]);
  expect(await page.getByRole("tab").allInnerTexts()).toEqual(["草稿", "丙", "甲", "乙"]);
});

test("a list that cannot be read says so, and is there after 重试", async ({ startRiziro }) => {
  const home = threeConversations();
  const index = path.join(home, ".riziro/conversations.json");
  const readable = readFileSync(index);
  writeFileSync(index, JSON.stringify({ version: 99, conversations: [] }));
  const page = await (await startRiziro({ home })).mainWindow();
  const sidebar = page.getByRole("navigation", { name: "侧边栏" });
  await sidebar.getByText("对话列表加载失败").waitFor();
  writeFileSync(index, readable);
  await sidebar.getByRole("button", { name: "重试" }).click();
  await expect.poll(() => titles(page, "对话")).toHaveLength(3);
});
