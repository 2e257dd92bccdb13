import type { Page } from "playwright-core";
import { expect } from "vitest";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import type { startRiziro as startRiziroForTest } from "./frame/riziro";
import { test } from "./frame/test";

/**
 * innerText is strict: it waits while no tab is selected and throws when several are, so a result
 * also means that exactly one tab was selected.
 */
const selected = (page: Page) => page.getByRole("tab", { selected: true }).innerText();
/**
 * The label comes before the text, so an icon button is known by its label and a tab by its
 * content. When nothing has the focus, activeElement is the body and the text is that of the whole
 * page, so a toBe with a short name also fails on a lost focus.
 */
const focusedText = (page: Page) =>
  page.evaluate(() => document.activeElement!.getAttribute("aria-label") ?? document.activeElement!.textContent);

test("Ctrl and Tab go back and forth between the conversations used last", async ({ startRiziro }) => {
  const home = homeWithOpenConversations(["甲", "乙", "丙"].map((title) => ({ title })));
  const page = await (await startRiziro({ home })).mainWindow();
  // The clicks set the order of last use: 丙, then 乙, then 甲. The expectations below are counted
  // from there.
  for (const title of ["乙", "丙"]) await page.getByRole("tab", { name: title }).click();

  await page.keyboard.press("Control+Tab");
  await expect.poll(() => selected(page)).toBe("乙");
  // From the row of tabs the keys go along.
  await expect.poll(() => focusedText(page)).toBe("消息");
  // The first press let go of Control, so that switch was finished and 乙 became the latest. That
  // is why the same keys now lead back to 丙 and not on to 甲.
  await page.keyboard.press("Control+Tab");
  await expect.poll(() => selected(page)).toBe("丙");

  // Control stays down over both Tabs, so they step through one open list: from 丙 past 乙 to 甲.
  await page.keyboard.down("Control");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  const choice = page.getByRole("listbox", { name: "切换会话" });
  await expect.poll(() => choice.getByRole("option", { selected: true }).innerText()).toMatch(/^甲\s+Chat/);
  // Escape has to come before Control is let go, while the choice of 甲 is still open. Only once
  // the list is gone does reading the tab prove anything, as 丙 was selected all along.
  await page.keyboard.press("Escape");
  await page.keyboard.up("Control");
  await choice.waitFor({ state: "detached" });
  expect(await selected(page)).toBe("丙");
});

test("Alt and the arrows lead from one part of the window to another", async ({ startRiziro }) => {
  const home = homeWithOpenConversations(["甲", "乙"].map((title) => ({ title })));
  const page = await (await startRiziro({ home })).mainWindow();
  await page.getByRole("tab", { name: "草稿纸" }).click();

  await page.keyboard.press("Alt+ArrowDown");
  await expect.poll(() => focusedText(page)).toBe("草稿纸");
  // With text in it, the scratch paper has a caret that could move. The next Alt+ArrowLeft must
  // leave the field all the same.
  await page.keyboard.type("写一点");
  await page.keyboard.press("Alt+ArrowLeft");
  await expect.poll(() => focusedText(page)).toContain("乙");
  // One step down from 乙 reaches 甲, and Enter opens it. The last key then leads up from the
  // content to the tab of 甲.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expect.poll(() => selected(page)).toBe("甲");
  await page.keyboard.press("Alt+ArrowUp");
  await expect.poll(() => focusedText(page)).toBe("甲");
});

test("a new conversation can be written in at once", async ({ startRiziro }) => {
  const riziro = await startRiziro({ home: homeWithOpenConversations([{ title: "甲" }]) });
  const page = await riziro.mainWindow();
  await page.getByRole("tab", { name: "甲" }).press("Control+n");
  // The three are 草稿纸, 甲 and the new conversation. The key was pressed on a tab, so the focus on
  // 消息 below has really moved.
  await expect.poll(() => page.getByRole("tab").count()).toBe(3);
  await expect.poll(() => focusedText(page)).toBe("消息");
});

/** With 甲, 乙, 丙 and 丁 in the list of todos, and the focus above it. */
async function withTodos(startRiziro: typeof startRiziroForTest): Promise<Page> {
  const home = homeWithOpenConversations([{ title: "甲" }]);
  const page = await (await startRiziro({ home })).mainWindow();
  await page.evaluate(async () => {
    for (const title of ["丁", "丙", "乙", "甲"]) await window.desktopAPI.createTodo({ title });
  });
  await page.getByRole("button", { name: "Todo，" }).press("Enter");
  // Callers may press keys right away only because the view has taken the focus by now.
  await expect.poll(() => focusedText(page)).toBe("新 Todo");
  return page;
}

test("the keys go on at what stands in the place of what has gone", async ({ startRiziro }) => {
  const page = await withTodos(startRiziro);
  // Without 乙 the list is 甲, 丙, 丁, and 丙 stands where 乙 was. The focus lands on its 完成 and not on
  // its 删除, so the Space below completes 丙, and then 丁 moves up.
  await page.getByRole("button", { name: "删除 乙" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).press("Enter");
  await expect.poll(() => focusedText(page)).toBe("完成 丙");
  await page.keyboard.press("Space");
  await expect.poll(() => focusedText(page)).toBe("完成 丁");

  // A button that has nothing more to do is disabled.
  await page.getByLabel("新 Todo").fill("戊");
  await page.getByRole("button", { name: "添加", exact: true }).press("Enter");
  await expect.poll(() => focusedText(page)).toBe("新 Todo");
  await page.getByRole("button", { name: "返回会话" }).press("Enter");
  await expect.poll(() => focusedText(page)).toBe("消息");
});

test("quick keys and a list that moves lead nobody astray", async ({ startRiziro }) => {
  const page = await withTodos(startRiziro);
  // Runs inside the page to be quicker than separate calls could be: within about a millisecond of
  // an entry leaving the document, the next one is clicked. 丁 goes first and leaves 甲, 乙, 丙; then
  // 甲 goes, and 乙 stands in its place. A focus still due from the removal of 丁 would end on 丙
  // instead.
  await page.evaluate(async () => {
    for (const title of ["丁", "甲"]) {
      const mark = document.querySelector<HTMLElement>(`[aria-label="完成 ${title}"]`)!;
      mark.focus();
      mark.click();
      while (mark.isConnected) await new Promise((resolve) => setTimeout(resolve, 1));
    }
  });
  await expect.poll(() => focusedText(page)).toBe("完成 乙");

  // An agent writes down more meanwhile.
  await page.evaluate(async () => {
    for (const title of ["己", "戊"]) await window.desktopAPI.createTodo({ title });
  });
  // The list must have moved before Space is pressed. It now reads 戊, 己, 乙, 丙, and the focus has
  // to stay with 乙 rather than with the first place; completing 乙 then leads to 丙.
  await page.getByRole("button", { name: "删除 戊" }).waitFor();
  await page.keyboard.press("Space");
  await expect.poll(() => focusedText(page)).toBe("完成 丙");
});

test("a key that is held down does not answer the question that it has brought up", async ({ startRiziro }) => {
  const page = await withTodos(startRiziro);
  const question = page.getByRole("alertdialog");
  await page.getByRole("button", { name: "删除 乙" }).focus();
  await page.keyboard.down("Enter");
  await question.waitFor();
  await expect.poll(() => focusedText(page)).toBe("删除");
  // Playwright marks a further down of a key that is not yet up as a repeat, as a held key does.
  // The question has 删除 focused, so a repeat that counted would delete 乙. The fresh press below
  // does count.
  for (let repeated = 0; repeated < 3; repeated++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await question.count()).toBe(1);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "删除 乙" }).waitFor({ state: "detached" });
});

test("whoever does something else for a moment goes on where they were", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: homeWithOpenConversations([{ title: "甲" }]) })).mainWindow();
  await page.getByRole("textbox", { name: "消息" }).and(page.locator("[contenteditable]")).click();
  // This one character stays unsent while the tab is renamed, so the Enter further down has
  // something to send.
  await page.keyboard.type("一");
  await page.keyboard.press("F2");
  await page.keyboard.type("乙");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "乙" }).waitFor();
  await expect.poll(() => focusedText(page)).toBe("消息");

  // Sending without a channel brings up the notice. The second Enter, at the end of this block,
  // brings it up again, so the text was not lost the first time.
  await page.keyboard.press("Enter");
  await page.getByText("还没有渠道").waitFor();
  await page.keyboard.press("Alt+t");
  await expect.poll(() => focusedText(page)).toBe("添加渠道");
  await page.keyboard.press("Escape");
  await expect.poll(() => focusedText(page)).toBe("消息");
  await page.getByRole("button", { name: "关闭通知" }).click();
  await page.getByText("还没有渠道").waitFor({ state: "detached" });
  await expect.poll(() => focusedText(page)).toBe("消息");
  await page.keyboard.press("Enter");
  await page.getByText("还没有渠道").waitFor();
  // The notice fetches the keys back neither from what it opens nor from what opens above it.
  await page.keyboard.press("Alt+t");
  await page.keyboard.press("Enter");
  await expect.poll(() => focusedText(page)).toBe("搜索供应商");
  await page.keyboard.press("Escape");
  await expect.poll(() => focusedText(page)).toBe("消息");

  // What cannot be stored yet is still there.
  await page.getByRole("button", { name: "定时任务，" }).press("Enter");
  await page.getByRole("button", { name: "新建定时任务" }).first().press("Enter");
  // Only the name is filled in, and Control+n leads away from the form. Opened again, it must
  // still hold 周报.
  await page.getByLabel("任务名称").fill("周报");
  await page.keyboard.press("Control+n");
  await page.getByRole("tab", { name: "新对话" }).waitFor();
  await page.getByRole("button", { name: "定时任务，" }).press("Enter");
  await page.getByRole("button", { name: "新建定时任务" }).first().press("Enter");
  await expect.poll(() => page.getByLabel("任务名称").inputValue()).toBe("周报");
});
