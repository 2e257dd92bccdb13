/*
 * Drives the conversation sidebar from outside, by clicking, typing and reading the roles and
 * names the page exposes. Most tests start on a home with the stored conversations 甲, 乙 and 丙, and
 * after an action compare the row titles, top to bottom, with an expected list. The page changes
 * some time after an action, so most comparisons are polled, and the steps of a test build on the
 * list the earlier steps left. What must outlive a run is checked by stopping the app and starting
 * it again on the same home.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startModelProvider } from "../tools/model-provider";
import { isRead } from "./frame/agent";
import { keptChoice } from "./frame/kept-choices";
import { focused, tabTo } from "./frame/keyboard";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import { dragBefore } from "./frame/drag";
import { test } from "./frame/test";

/**
 * The match must be exact: 对话 is also part of 已归档的对话, so a loose match could find the wrong list.
 */
const list = (page: Page, name: "对话" | "已归档的对话" | "当前会话") => page.getByRole("list", { name, exact: true });
/**
 * Reads the titles in the order of the rows. The more-sessions entry has a row id too and would
 * otherwise count as a conversation. `allInnerTexts` does not wait and gives an empty array while
 * the list is absent, which is why callers poll it.
 */
const titles = (page: Page, name: Parameters<typeof list>[1]) =>
  list(page, name).locator("[data-row-id]:not([data-riziro-navigation-item=more-sessions])").allInnerTexts();
/**
 * Finds a row in the 对话 list only, by its whole name. An archived row named 乙 已归档 is therefore not
 * found as 乙.
 */
const row = (page: Page, title: string) => list(page, "对话").getByRole("button", { name: title, exact: true });
/**
 * They are stored as 甲, 乙, 丙. The 对话 list shows them the other way round, while 当前会话 shows them in
 * this order.
 */
const threeConversations = () => homeWithOpenConversations(["甲", "乙", "丙"].map((title) => ({ title })));

/**
 * Opens the menu of a row with the right button and takes one entry. The row has to be in the 对话
 * list, and the menu stays open until the entry can be clicked.
 */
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
  await page.getByRole("tab", { name: "新对话", selected: true }).waitFor();
  // The fourth row has to be there before the current row is looked up below, or the double click
  // could land on an old conversation.
  await expect.poll(() => titles(page, "对话")).toHaveLength(4);
  // The new row is found by being the current one, not by its title. The double click starts
  // renaming, and the typed text goes to whatever then has the focus.
  await list(page, "对话").locator("[aria-current=true]").dblclick();
  await page.keyboard.type("周报");
  await page.keyboard.press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["周报", "丙", "乙", "甲"]);

  // Pinning lifts 甲 from last to first, and the other three keep their order among themselves.
  await choose(page, "甲", "置顶对话");
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报", "丙", "乙"]);

  await row(page, "乙").hover();
  // The button is looked up inside the row under the pointer, so it is the one of 乙 and not that
  // of another row.
  await page.locator("[data-row]:hover").getByRole("button", { name: "归档", exact: true }).click();
  // The first click only asks. The same button then takes this name under the resting pointer, so
  // pressing again without moving confirms.
  await page.getByRole("button", { name: "再次点击确认归档" }).waitFor();
  // It asks for three seconds only, and `click` would first wait for frames.
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报", "丙"]);
  await page.getByRole("button", { name: "1 个对话已归档" }).click();
  await expect.poll(() => titles(page, "已归档的对话")).toEqual(["乙"]);
  await page.getByRole("button", { name: "返回对话列表" }).click();
  // While it is in front, an archived one stands in the list too.
  await page.getByRole("tab", { name: "乙" }).click();
  await list(page, "对话").getByRole("button", { name: "乙 已归档" }).waitFor();
  await page.getByRole("tab", { name: "周报" }).click();
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报", "丙"]);

  // The question is first declined and then asked again. The second round needs the row of 丙, so
  // it would fail if 取消 had deleted it.
  await choose(page, "丙", "删除对话");
  await page.getByRole("button", { name: "取消" }).click();
  await choose(page, "丙", "删除对话");
  await page.getByRole("button", { name: "删除", exact: true }).click();
  await expect.poll(() => titles(page, "对话")).toEqual(["甲", "周报"]);
  // Read once, without polling: by the time the row has gone, the tab must have gone too.
  expect(await page.getByRole("tab").allInnerTexts()).not.toContain("丙");

  const handle = page.getByRole("separator", { name: "侧边栏宽度" });
  await handle.hover(); // once the dialog has faded
  const { x, y } = (await handle.boundingBox())!;
  // The handle is gripped 4 px right of its left edge and pulled 60 px to the right, in four moves
  // of 15 px. With x = 250 the pointer goes from 254 to 314.
  await page.mouse.move(x + 4, y + 300);
  await page.mouse.down();
  await page.mouse.move(x + 64, y + 300, { steps: 4 });
  await page.mouse.up();
  await expect.poll(async () => Number(await handle.getAttribute("aria-valuenow"))).toBeGreaterThan(290);
  // The width is taken as the handle reports it, and the second start has to show the same value.
  const width = await handle.getAttribute("aria-valuenow");
  // Stopping before the width has been kept could lose it, and the comparison after the restart
  // would then fail for the wrong reason.
  await expect.poll(() => keptChoice(first, "riziro-sidebar-width")).toContain(width);
  await first.stop();

  const returned = await (await startRiziro({ home })).mainWindow();
  await expect.poll(() => titles(returned, "对话")).toEqual(["甲", "周报"]);
  expect(await returned.getByRole("separator", { name: "侧边栏宽度" }).getAttribute("aria-valuenow")).toBe(width);
});

test("the same by keyboard alone", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  // Sends the keys one after the other without waiting for the page to react. Where a key needs
  // the result of an earlier one, the test waits between two calls.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await expect.poll(() => titles(page, "对话")).toHaveLength(3);
  await press("Control+n");
  await page.getByRole("tab", { name: "新对话", selected: true }).waitFor();
  await expect.poll(() => titles(page, "对话")).toHaveLength(4);
  await press("F2");
  // Typing goes to the element with the focus, so the title field must be open before the first
  // character.
  await page.getByRole("textbox", { name: "会话标题" }).waitFor();
  await page.keyboard.type("周报");
  await press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["周报", "丙", "乙", "甲"]);

  // From 周报 two steps down pass 丙 and end on 乙.
  await row(page, "周报").focus();
  await press("ArrowDown", "ArrowDown");
  expect(await focused(page)).toBe("乙");
  await press("Shift+F10");
  await page.getByRole("menuitem", { name: "置顶对话" }).waitFor();
  await press("Home");
  await expect.poll(() => focused(page)).toBe("置顶对话");
  await press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报", "丙", "甲"]);
  // The focus goes along with the row to its new place at the top, so the arrow keys below count
  // from there.
  await expect.poll(() => focused(page)).toBe("乙");

  // Enter does what the button with the focus says.
  await press("ArrowDown", "ArrowDown", "Control+Delete");
  await page.getByRole("alertdialog").waitFor();
  // Shift+Tab leaves the button that deletes, which has the focus at first, and Enter then
  // declines. All four rows are still there.
  await press("Shift+Tab", "Enter");
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  expect(await titles(page, "对话")).toHaveLength(4);
  await expect.poll(() => focused(page)).toBe("丙");
  await press("Control+Delete");
  await page.getByRole("alertdialog").waitFor();
  // This time Enter comes straight after the dialog opens, and it deletes.
  await press("Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报", "甲"]);
  // After the deletion the focus is on 甲, the row that followed 丙, so a keyboard user keeps their
  // place.
  await expect.poll(() => focused(page)).toBe("甲");

  await press("Control+Shift+f");
  await page.getByRole("searchbox").waitFor();
  await page.keyboard.type("周报");
  // Enter takes a search result, so one has to be listed before it is pressed.
  await page.getByRole("option", { name: "周报" }).waitFor();
  await press("Enter");
  await expect.poll(() => page.getByRole("tab", { selected: true }).innerText()).toBe("周报");

  // The search dialog must be gone before a row gets the focus, as an open one could hold it or
  // take it back.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await row(page, "甲").focus();
  await tabTo(page, "归档");
  // The first Enter asks and the second confirms, like the two clicks with the mouse.
  await press("Enter", "Enter");
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报"]);
  await expect.poll(() => focused(page)).toBe("1 个对话已归档");
  await tabTo(page, "已归档的对话");
  await press("Enter");
  await tabTo(page, "取消归档");
  await press("Enter");
  await page.getByText("没有归档的对话").waitFor();
  await tabTo(page, "返回对话列表");
  await press("Enter");
  // Out of the archive, 甲 is back in its old place at the end.
  await expect.poll(() => titles(page, "对话")).toEqual(["乙", "周报", "甲"]);

  await press("Control+l");
  expect(await focused(page)).toBe("消息");
  await press("Control+b");
  await expect.poll(() => list(page, "对话").count()).toBe(0);
});

test("open conversations are put in order, and their tabs with them", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  await page.getByRole("button", { name: "当前会话" }).click();
  await expect.poll(() => titles(page, "当前会话")).toEqual(["甲", "乙", "丙"]);
  // A locator is looked up anew at each use: `open.last()` is 丙 before the drag and 乙 after it.
  const open = list(page, "当前会话").getByRole("listitem");
  const handle = open.last().locator("[data-riziro-reorder-handle]");
  // The handle comes when the pointer rests, and a window that has just opened can lose its first hover.
  await expect
    .poll(async () => {
      await open.last().hover();
      return handle.evaluate((element) => getComputedStyle(element).opacity);
    })
    .toBe("1");
  await dragBefore(handle, open.first());
  await expect.poll(() => titles(page, "当前会话")).toEqual(["丙", "甲", "乙"]);
  // The tabs follow the new order, while 草稿纸 stays in front of them.
  await expect.poll(() => page.getByRole("tab").allInnerTexts()).toEqual(["草稿纸", "丙", "甲", "乙"]);
});

test("a list that cannot be read says so, and is there after 重试", async ({ startRiziro }) => {
  const home = threeConversations();
  const index = path.join(home, ".riziro/conversations.json");
  const readable = readFileSync(index);
  // This is valid JSON with no conversations in it. The app has to report a failure here and not
  // show an empty list. It is written before the start, so the first load already meets it.
  writeFileSync(index, JSON.stringify({ version: 99, conversations: [] }));
  const page = await (await startRiziro({ home })).mainWindow();
  const sidebar = page.getByRole("navigation", { name: "侧边栏" });
  await sidebar.getByText("对话列表加载失败").waitFor();
  // The old bytes are put back while the app runs, and the click on 重试 has to read the file again.
  writeFileSync(index, readable);
  await sidebar.getByRole("button", { name: "重试" }).click();
  await expect.poll(() => titles(page, "对话")).toHaveLength(3);
});

test("in a narrow window the list is put away, and lies over the conversation until one is chosen", async ({
  startRiziro,
}) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  await row(page, "甲").waitFor();
  await page.setViewportSize({ width: 420, height: 600 });
  // In a narrow window the list leaves the document altogether, it is not just hidden.
  await list(page, "对话").waitFor({ state: "detached" });
  await page.keyboard.press("Control+b");
  await row(page, "乙").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "展开侧边栏" }).click();
  await row(page, "丙").click();
  await list(page, "对话").waitFor({ state: "detached" });
  // `includeHidden` finds the button even when it is hidden from the accessibility tree. The tab
  // of the chosen conversation must lie inside the window: at a width of 420 a right edge of 400
  // passes and one of 430 does not.
  const close = page.getByRole("button", { name: "关闭 丙", includeHidden: true });
  await expect.poll(() => close.evaluate((button) => button.getBoundingClientRect().right < innerWidth)).toBe(true);

  // Widening the window alone brings the list back, with no key or click.
  await page.setViewportSize({ width: 1200, height: 600 });
  await row(page, "甲").waitFor();
});

test("the first channel leads into a conversation; its row shows a reply on its way, and gets a title from the model", async ({
  startRiziro,
}) => {
  const provider = await startModelProvider({ key: "sk-1" });
  // Registered right after the start, so the provider is closed even when a later step fails.
  onTestFinished(() => provider.close());
  const page = await (await startRiziro()).mainWindow();
  // The callback runs inside the page and cannot see the variables of the test, so the address is
  // handed over as an argument. The key has to be the one the provider was started with.
  await page.evaluate(
    (baseUrl) =>
      window.desktopAPI.createChannel({
        name: "本机",
        provider: "custom",
        baseUrl,
        apiKey: "sk-1",
        enabled: true,
        models: [{ id: "riziro-small", name: "Riziro Small", enabled: true }],
      }),
    `${provider.url}/v1`,
  );
  // After 好的 the reply stays open, so the mark can be seen until 停止 ends it.
  provider.play({ steps: [{ say: "好的" }, "silence"] });
  await page.getByRole("textbox", { name: "消息" }).fill("帮我安排下周去杭州的行程");
  await page.getByRole("button", { name: "发送消息（Enter）" }).click();
  const mark = list(page, "对话").getByRole("img", { name: "正在回复" });
  await mark.waitFor();
  await page.getByText("好的", { exact: true }).waitFor();
  await isRead(page);
  await page.getByRole("button", { name: "停止" }).click();
  await mark.waitFor({ state: "detached" });

  await list(page, "对话").locator("[aria-current=true]").click({ button: "right" });
  await page.getByRole("menuitem", { name: "重新生成标题" }).click();
  await expect.poll(() => titles(page, "对话")).not.toEqual(["新对话"]);
  const title = () => page.getByRole("tab", { selected: true }).innerText();
  // Tab and row are read in the same poll, since either may get the new title first.
  await expect.poll(async () => (await title()) === (await titles(page, "对话"))[0]).toBe(true);
});

test("every control has a name that a screen reader can say", async ({ startRiziro }) => {
  const page = await (await startRiziro({ home: threeConversations() })).mainWindow();
  const session = await page.context().newCDPSession(page);
  // The anchors make the whole role count. `menuitem\w*` also takes in `menuitemcheckbox` and
  // `menuitemradio`, and upper or lower case makes no difference.
  const controls = /^(button|tab|textbox|searchbox|combobox|menuitem\w*|option|splitter|(alert)?dialog|listbox)$/i;
  // The states are reached in the order written here, all in one window. The rail comes last
  // because it folds away the sidebar that the others need.
  const states: Record<string, () => Promise<unknown>> = {
    "row under the pointer": () => row(page, "甲").hover(),
    "open row under the pointer": async () => {
      await page.getByRole("button", { name: "当前会话" }).click();
      await list(page, "当前会话").getByText("乙").hover();
    },
    menu: () => row(page, "甲").click({ button: "right" }),
    renaming: () => row(page, "甲").dblclick(),
    deletion: () => choose(page, "甲", "删除对话").then(() => page.getByRole("alertdialog").waitFor()),
    search: async () => {
      await page.getByRole("button", { name: "搜索对话" }).click();
      await page.getByRole("searchbox").waitFor();
    },
    archive: () => page.getByRole("button", { name: "已归档的对话" }).click(),
    rail: () => page.getByRole("button", { name: "收起侧边栏" }).click(),
  };
  for (const [state, reach] of Object.entries(states)) {
    await reach();
    const { nodes } = await session.send("Accessibility.getFullAXTree");
    const shown = nodes.filter(({ ignored, role }) => !ignored && controls.test(String(role?.value)));
    // Without this, a state that showed no controls at all would pass the check below.
    expect(shown.length, state).toBeGreaterThan(0);
    // Compares the roles of the nameless controls with an empty list, so a failure names both the
    // state and, say, `button`.
    expect(
      shown.filter(({ name }) => !name?.value).map(({ role }) => role?.value as string),
      state,
    ).toEqual([]);
    // Closes what the state opened, so that the next one can be reached.
    await page.keyboard.press("Escape");
  }
});
