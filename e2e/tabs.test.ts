/*
 * Drives the tab strip and the pages behind it in a running app: ordering, renaming and closing by
 * mouse and by keyboard, reaching one tab among many, and editing, loading and saving the notes.
 * Most tests prepare a home folder with open conversations, start the app on it and poll what the
 * page shows. Restart tests stop the first run before they start a second on the same home. The
 * tests of unreadable files put a folder where the app expects a file, and later take it away to
 * see the app recover.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import { test } from "./frame/test";

/**
 * Gives the titles in their order on the page, without waiting for any, so callers poll it unless
 * the strip has already settled.
 */
const titles = (page: Page) => page.getByRole("tab").allInnerTexts();
const selected = (page: Page) => page.getByRole("tab", { selected: true }).innerText();
/**
 * Exact, because "对话 4" would otherwise match "对话 40" as well.
 */
const tab = (page: Page, title: string) => page.getByRole("tab", { name: title, exact: true });

async function choose(page: Page, title: string, entry: string): Promise<void> {
  await tab(page, title).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

test("tabs are put in order, renamed and closed with the mouse, and are back after a restart", async ({
  startRiziro,
}) => {
  const home = homeWithOpenConversations(["甲", "乙", "丙", "丁", "戊"].map((title) => ({ title })));
  const first = await startRiziro({ home });
  const page = await first.mainWindow();
  await expect.poll(() => titles(page)).toEqual(["草稿纸", "甲", "乙", "丙", "丁", "戊"]);

  const { x, y, width, height } = (await tab(page, "丁").boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // The pointer goes to the very left edge, past the notes tab, yet 草稿纸 has to stay first. The ten
  // steps give the drag moves in between instead of one jump.
  await page.mouse.move(0, y + height / 2, { steps: 10 });
  // Checked while the button is still down: the strip shows the new order during the drag, not
  // just after the drop.
  await expect.poll(() => titles(page)).toEqual(["草稿纸", "丁", "甲", "乙", "丙", "戊"]);
  await page.mouse.up();
  // Dragging 丁 must not select it.
  expect(await selected(page)).toBe("甲");

  await tab(page, "丁").dblclick();
  // Typing goes in without clearing the field, so the old title has to be selected when renaming
  // begins. Otherwise the tab would not be called exactly 周报.
  await page.keyboard.type("周报");
  await page.keyboard.press("Enter");
  await tab(page, "周报").waitFor();

  // Only 戊 stands to the right of 丙 by now.
  await choose(page, "丙", "关闭右侧");
  await expect.poll(() => titles(page)).toEqual(["草稿纸", "周报", "甲", "乙", "丙"]);
  await tab(page, "乙").click({ button: "middle" });
  // Selected last, so that the restart has a known tab to bring back to the front.
  await tab(page, "周报").click();
  await first.stop();

  const second = await startRiziro({ home });
  const returned = await second.mainWindow();
  await expect.poll(() => titles(returned)).toEqual(["草稿纸", "周报", "甲", "丙"]);
  expect(await selected(returned)).toBe("周报");
  // The notes tab is not among the others: it stays next to 甲.
  await choose(returned, "甲", "关闭其他");
  await expect.poll(() => titles(returned)).toEqual(["草稿纸", "甲"]);
  expect(await selected(returned)).toBe("甲");
});

test("the same by keyboard alone, and one key press closes one tab", async ({ startRiziro }) => {
  const home = homeWithOpenConversations(["甲", "乙", "丙", "丁"].map((title) => ({ title })));
  const page = await (await startRiziro({ home })).mainWindow();
  await tab(page, "甲").focus();
  // Two steps right lead from 甲 over 乙 to 丙, and Enter selects it.
  for (const key of ["ArrowRight", "ArrowRight", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => selected(page)).toBe("丙");

  // Moves the selected tab one place: 丙 changes places with 乙.
  await page.keyboard.press("Control+Shift+ArrowLeft");
  await expect.poll(() => titles(page)).toEqual(["草稿纸", "甲", "丙", "乙", "丁"]);

  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "重命名" }).press("Enter");
  await page.getByRole("textbox", { name: "会话标题" }).waitFor();
  await page.keyboard.type("计划");
  await page.keyboard.press("Enter");
  await expect.poll(() => selected(page)).toBe("计划");

  await page.keyboard.press("Control+w");
  // With 计划 gone the other four must all remain. The next press has to bring them to three.
  await expect.poll(() => titles(page)).toEqual(["草稿纸", "甲", "乙", "丁"]);
  await page.keyboard.press("Control+w");
  await expect.poll(() => titles(page)).toHaveLength(3);
});

test("every one of many tabs can be reached, and a long conversation read from its end to its beginning", async ({
  startRiziro,
}) => {
  const messages = Array.from({ length: 400 }, (_, index) => `第 ${index + 1} 条消息`);
  const others = Array.from({ length: 40 }, (_, index) => ({ title: `对话 ${index + 1}` }));
  const home = homeWithOpenConversations([{ title: "长谈", messages }, ...others]);
  const page = await (await startRiziro({ home })).mainWindow();

  await expect.poll(() => page.getByText("第 400 条消息").isVisible()).toBe(true);
  const newest = page.getByText("第 400 条消息");
  // The conversation must open at its end, with the last message wholly above the lower edge of
  // the window.
  await expect
    .poll(() => newest.evaluate((element) => element.getBoundingClientRect().bottom <= innerHeight))
    .toBe(true);
  // The wheel acts on what is under the pointer, so the pointer has to be over the messages first.
  await newest.hover();
  await expect
    .poll(async () => {
      // One turn need not reach the first message, so each attempt of the poll turns the wheel
      // again.
      await page.mouse.wheel(0, -20_000);
      return page.getByText("第 1 条消息", { exact: true }).isVisible();
    })
    .toBe(true);

  await page.getByRole("button", { name: "所有标签页" }).click();
  await page.getByRole("menuitemradio", { name: "对话 40" }).click();
  await expect.poll(() => selected(page)).toBe("对话 40");
  // Choosing a tab from the list must also scroll the strip until that tab is in view.
  await expect
    .poll(() => tab(page, "对话 40").evaluate((element) => element.getBoundingClientRect().right < innerWidth))
    .toBe(true);

  // Who tidies up far from the tab in front stays there.
  await tab(page, "对话 40").hover();
  await page.mouse.wheel(0, -20_000);
  for (const title of ["对话 1", "对话 2"]) await tab(page, title).click({ button: "middle" });
  // A poll would succeed at once. The wait gives the strip time to jump back to 对话 40, if it were
  // going to.
  await page.waitForTimeout(500);
  // Had the strip jumped back, 对话 3 would lie beyond the left edge, with a negative position.
  expect(await tab(page, "对话 3").evaluate((element) => element.getBoundingClientRect().left > 0)).toBe(true);
});

test("the buttons of a wide table leave the text around it legible in a narrow window", async ({ startRiziro }) => {
  const row = `|${"一个很宽的格子|".repeat(6)}\n`;
  // replace changes just the first match, so the body row starts with 第一个 and the header row with
  // 一个. That lets the test click into the body row by its text.
  const notes = `上文\n\n${row}|${"-|".repeat(6)}\n${row.replace("一个", "第一个")}\n下文`;
  const page = await (await startRiziro({ files: { ".riziro/scratch-pad.md": notes } })).mainWindow();
  await page.setViewportSize({ width: 640, height: 700 });
  await tab(page, "草稿纸").click();
  await page.getByText("第一个很宽的格子").click();
  await page.getByRole("toolbar", { name: "表格" }).getByRole("button", { name: "下方插入行" }).click();
  // The header, the body row and the inserted one.
  await expect.poll(() => page.getByRole("row").count()).toBe(3);
  const position = { x: 20, y: 10 };
  // A trial click checks that the point could be clicked and does not click. It fails when a
  // button of the table covers the text there.
  await page.getByText("上文").click({ position, trial: true });
  // The body cell contains this text too, so first picks the header cell.
  await page.getByText("一个很宽的格子").first().click({ position, trial: true });
});

test("notes typed just before the window closes are kept", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  await tab(page, "草稿纸").click();
  await page.getByRole("textbox", { name: "草稿纸" }).waitFor();
  await page.keyboard.type("# 今天");
  // Nothing waits for a save here: the stop comes right after the last key.
  await first.stop();

  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await returned.getByRole("textbox", { name: "草稿纸" }).getByRole("heading", { name: "今天" }).waitFor();
  expect(readFileSync(path.join(second.root, "scratch-pad.md"), "utf8")).toBe("# 今天");
});

test("messages that cannot be read are no empty conversation", async ({ startRiziro }) => {
  const home = homeWithOpenConversations([{ title: "甲", messages: ["在吗？"] }]);
  const folder = path.join(home, ".riziro/conversations");
  const file = path.join(
    folder,
    readdirSync(folder).find((name) => name.endsWith(".jsonl"))!,
  );
  renameSync(file, `${file}.away`);
  // A folder under the file's name makes reading fail, which is different from finding no file.
  mkdirSync(file);
  const page = await (await startRiziro({ home })).mainWindow();
  await page.getByRole("tabpanel").getByRole("button", { name: "重试" }).waitFor();

  // rmdirSync removes empty folders only, so this also fails if something was written inside in
  // the meantime.
  rmdirSync(file);
  renameSync(`${file}.away`, file);
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByText("在吗？").waitFor();
});

test("notes that cannot be read are not written over, and the user knows of notes that are not saved", async ({
  startRiziro,
}) => {
  // The path makes scratch-pad.md a folder, so the notes can be neither read nor written.
  const riziro = await startRiziro({ files: { ".riziro/scratch-pad.md/in-the-way": "" } });
  const file = path.join(riziro.root, "scratch-pad.md");
  const page = await riziro.mainWindow();
  await tab(page, "草稿纸").click();
  await page.getByText("草稿纸加载失败").waitFor();
  // With the folder away there is no file at all, and the retry opens the notes for writing.
  renameSync(file, `${file}.away`);
  await page.getByRole("button", { name: "重试" }).click();

  const notes = page.getByRole("textbox", { name: "草稿纸" });
  await notes.waitFor();
  // The folder is back before anything is typed, so the save that follows has to fail.
  renameSync(`${file}.away`, file);
  await notes.fill("买菜");
  const warning = page.getByText("草稿纸还没有保存");
  await warning.waitFor();
  // Nothing more is typed after this: the app has to try the save again by itself before the
  // warning goes.
  renameSync(file, `${file}.away`);
  await warning.waitFor({ state: "hidden" });
  expect(readFileSync(file, "utf8")).toBe("买菜");
});
