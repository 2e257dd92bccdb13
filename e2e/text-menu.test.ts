/*
 * Tests the menu that a right click or Shift+F10 opens on text, in a conversation and in text
 * fields. The first test carries a message over the clipboard into the search field, then cuts it
 * and undoes the cut. The second uses the menu in the middle of renaming a tab. In both, the
 * dialog or the renaming has to survive the opening and closing of the menu.
 */
import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import { test } from "./frame/test";

/** On the first letters, so that a selection stays. */
const rightClick = (text: Locator) => text.click({ button: "right", position: { x: 6, y: 10 } });

async function choose(text: Locator, entry: string): Promise<void> {
  await rightClick(text);
  await text.page().getByRole("menuitem", { name: entry, exact: true }).click();
}

test("text is copied from a conversation and edited in a dialog, which stays open", async ({ startRiziro }) => {
  const home = homeWithOpenConversations([{ title: "甲", messages: ["在吗", "明天见"] }]);
  const page = await (await startRiziro({ home })).mainWindow();
  const entries = page.getByRole("menuitem");
  const answer = page.getByText("明天见");
  await answer.waitFor();
  // Midnight may have passed since.
  await rightClick(page.getByRole("heading", { name: /^(今天|昨天)$/ }));
  // Nothing is selected and a heading cannot be edited, so there is no entry to offer.
  expect(await entries.count()).toBe(0);
  await answer.selectText();
  await rightClick(answer);
  await expect.poll(() => entries.allInnerTexts()).toEqual(["复制"]);
  await entries.click();

  await page.getByRole("button", { name: "搜索对话" }).click();
  const field = page.getByRole("searchbox");
  await rightClick(field);
  await expect.poll(() => entries.allInnerTexts()).toEqual(["撤销", "重做", "剪切", "复制", "粘贴", "删除", "全选"]);
  // The field is still empty, so there is nothing to cut.
  expect(await page.getByRole("menuitem", { name: "剪切" }).isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  await choose(field, "粘贴");
  // The search finds the message by the text just pasted, which shows that the copy worked too.
  await page.getByRole("option", { name: "明天见" }).waitFor();
  await choose(field, "全选");
  await choose(field, "剪切");
  await expect.poll(() => field.inputValue()).toBe("");
  await choose(field, "撤销");
  await expect.poll(() => field.inputValue()).toContain("明天见");
});

test("a title is edited with the menu by keyboard, and the renaming goes on", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: homeWithOpenConversations([{ title: "旧名" }]) })).mainWindow();
  await page.getByRole("tab", { name: "旧名" }).press("F2");
  const field = page.getByRole("textbox", { name: "会话标题" });
  await field.press("Shift+F10");
  await page.getByRole("menu").waitFor();
  // Going up from the top wraps to 全选, the last entry, and then to 删除. That empties the field,
  // since renaming starts with the whole title selected.
  for (const key of ["ArrowUp", "ArrowUp", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => field.inputValue()).toBe("");
  // Typed without clicking the field again: closing the menu must give the keyboard back to it.
  await page.keyboard.type("新名");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "新名" }).waitFor();
});
