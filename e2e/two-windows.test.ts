/*
 * Runs the app with two windows and checks what they share and what belongs to one of them.
 * Themes, settings, bots and the profile must follow a change made in the other window without
 * losing what was entered here. A conversation is shown by one window at a time, so its tab moves,
 * along with the text being written in it. Most tests start from openTwoWindows, which moves the
 * conversation 周报 out of the main window. Changes go through the page or straight through
 * window.desktopAPI, and polls wait for the other side to catch up.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { composerOf, editorOf } from "./frame/chat";
import { isUsable, reachWithPointer, type Riziro } from "./frame/riziro";
import { chooseTheme, openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

/**
 * The entry in the sidebar, which stays in the main window even when the tab has moved to another.
 */
const conversationIn = (page: Page) => page.getByRole("navigation").getByText("周报");
const tabOf = (page: Page) => page.getByRole("tab", { name: "周报" });

/** The main window, and one that its open conversation moved to. */
async function openTwoWindows(riziro: Riziro): Promise<{ first: Page; second: Page; conversationId: string }> {
  const first = await riziro.mainWindow();
  // Made through the API with a fixed title, by which the entry and the tab are found.
  const conversationId = await first.evaluate(async () => (await window.desktopAPI.createConversation("周报")).id);
  await conversationIn(first).click();
  await tabOf(first).waitFor();
  const second = await openWindowFor(first, conversationId);
  await expect.poll(() => riziro.windows().length).toBe(2);
  // The page exists before it can be used, so tests that click or type in it must wait for this.
  await expect.poll(() => isUsable(second)).toBe(true);
  await reachWithPointer(second);
  return { first, second, conversationId };
}

/** One that has nothing to show can be gone again before anybody looks. */
async function openWindowFor(first: Page, sessionId: string): Promise<Page> {
  // Waiting starts before the call that opens the window. Started afterwards, it could miss the
  // event and hang.
  const opened = first.context().waitForEvent("page");
  await first.evaluate(
    (id) => window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title: "周报" }),
    sessionId,
  );
  return opened;
}

test("a theme chosen in one window shows in the other", async ({ startRiziro }) => {
  const { first, second } = await openTwoWindows(await startRiziro());
  await chooseTheme(second, "深色");
  for (const page of [first, second]) {
    await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  }
});

test("settings that are open in both windows follow each other, and a save changes only what was changed", async ({
  startRiziro,
}) => {
  const { first, second } = await openTwoWindows(await startRiziro());
  // The source text of the function is sent to the page and called there. It can therefore use its
  // argument, but no variable of the test.
  const read = <Value>(ask: (api: typeof window.desktopAPI) => Promise<Value>) =>
    first.evaluate(`(${String(ask)})(window.desktopAPI)`) as Promise<Value>;
  // Without the third argument the button is found whether it is pressed or not.
  const option = (page: Page, name: string, pressed?: true) =>
    page.getByRole("button", { name, exact: true, ...(pressed && { pressed }) });

  for (const page of [first, second]) await openSettings(page, "网络代理");
  await option(first, "手动设置").click();
  const address = (page: Page) => page.getByRole("textbox", { name: "代理地址" });
  await address(first).fill("http://127.0.0.1:7890");
  await address(first).press("Enter");
  await expect.poll(() => address(second).inputValue()).toBe("http://127.0.0.1:7890");
  // No Enter this time: the first window holds a newer address than the 7890 that both showed a
  // moment ago.
  await address(first).fill("http://127.0.0.1:789");
  await option(second, "跟随系统").click();
  // The second window saves the mode. If it wrote back everything it knew, it could replace 789
  // with the older 7890.
  await expect
    .poll(() => read((api) => api.getProxySettings()))
    .toMatchObject({ mode: "system", manualUrl: "http://127.0.0.1:789" });
  await option(first, "跟随系统", true).waitFor();

  for (const page of [first, second]) await page.getByRole("option", { name: "Chat 工具" }).click();
  await option(first, "xAI Grok Imagine").click();
  await option(second, "xAI Grok Imagine", true).waitFor();
  await second.getByText("接口地址和模型").click();
  const model = second.getByRole("textbox", { name: "图片模型" });
  await model.fill("grok-画图");
  await model.press("Enter");
  // The provider was chosen in the first window and the model in the second, and both have to be
  // kept.
  await expect
    .poll(() => read((api) => api.getChatToolCredentials("gpt-image")))
    .toMatchObject({ provider: "xai", model: "grok-画图" });
});

test("a form that is open and a page that has saved both take in what another window changes", async ({
  startRiziro,
}) => {
  const { first, second } = await openTwoWindows(await startRiziro());
  const id = await first.evaluate(async () => {
    const bot = { name: "助手", account: "ding-app", secret: "s", enabled: false, allowedUserIds: ["王芳", "李雷"] };
    return (await window.desktopAPI.saveBot("dingtalk", bot)).id;
  });
  await openSettings(second, "远程连接");
  await second.getByRole("button", { name: "钉钉" }).click();
  await second.getByRole("button", { name: "编辑" }).click();
  const form = second.getByRole("dialog", { name: "编辑「助手」" });
  // Changed but not saved, so the form holds a name that the other window does not know.
  await form.getByLabel("名称").fill("教研助手");
  // Only the list of users is sent, so the name stays as it was stored.
  await first.evaluate((id) => window.desktopAPI.saveBot("dingtalk", { id, allowedUserIds: ["王芳"] }), id);
  // The open form takes in the shorter list. Saved with the old one, it would bring 李雷 back.
  await expect.poll(() => form.getByText("李雷").count()).toBe(0);
  await form.getByRole("button", { name: "保存" }).click();
  await form.waitFor({ state: "detached" });
  const { bots } = await first.evaluate(() => window.desktopAPI.listBots("dingtalk"));
  expect(bots).toMatchObject([{ name: "教研助手", allowedUserIds: ["王芳"] }]);

  await first.getByRole("button", { name: "我的画像" }).click();
  const field = (label: string) => first.getByLabel(label);
  await field("职业与角色").fill("老师");
  await field("所在地").fill("上海");
  const profile = () => second.evaluate(() => window.desktopAPI.readGlobalMemoryFile("user-profile.md"));
  // Leaves the field just filled. The poll below then waits until the address has reached the
  // stored profile.
  await field("专业背景").focus();
  await expect.poll(async () => (await profile()).content).toContain("上海");
  // Read again after the poll, so that the change is based on what is stored now. The write passes
  // this text along with the new one.
  const { content = "" } = await profile();
  await second.evaluate(
    ([before, after]) => window.desktopAPI.writeGlobalMemoryFile("user-profile.md", after!, before),
    [content, content.replace("上海", "杭州")],
  );
  await expect.poll(() => field("所在地").inputValue()).toBe("杭州");
  // The field that the other window did not touch keeps its value.
  expect(await field("职业与角色").inputValue()).toBe("老师");
});

test("a conversation belongs to the window that shows it until that closes", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const { first, second, conversationId } = await openTwoWindows(riziro);
  // Asks from the first window on purpose: "other" then means that a different window has the
  // conversation.
  const whoShowsIt = () =>
    first.evaluate(
      (sessionId) => window.desktopAPI.focusSessionWindow({ type: "chat", sessionId }, "from the test", true),
      conversationId,
    );
  // While the new window still takes the conversation over, nobody can say.
  await expect.poll(whoShowsIt).toBe("other");

  // void drops the promise, so the test does not wait for an answer from a window that is closing.
  await second.evaluate(() => void window.desktopAPI.windowClose());
  await expect.poll(() => riziro.windows().length).toBe(1);
  // Nobody clicked in this window, so its page has nothing to open.
  await expect.poll(whoShowsIt).toBe("blocked");
});

test("a conversation leaves its window for a new one, which comes forward when it is opened again", async ({
  startRiziro,
}) => {
  const { first, second } = await openTwoWindows(await startRiziro());
  // The tab is in front in the new window and gone from the old one. Both are polled, because the
  // move takes a moment.
  await expect.poll(() => tabOf(second).getAttribute("aria-selected")).toBe("true");
  await expect.poll(() => tabOf(first).count()).toBe(0);

  await expect.poll(async () => [await first.title(), await second.title()]).toEqual(["Riziro", "周报"]);

  // The first window must really have the focus. Otherwise the second could have had it all along,
  // and the click would prove nothing.
  await first.bringToFront();
  await expect.poll(() => first.evaluate(() => document.hasFocus())).toBe(true);
  await conversationIn(first).click();
  await expect.poll(() => second.evaluate(() => document.hasFocus())).toBe(true);
  // The click brings the other window forward and opens no second tab here.
  expect(await tabOf(first).count()).toBe(0);
});

test("a new window that cannot show its conversation goes, and the old one says so", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const first = await riziro.mainWindow();
  // No conversation has this id. The call returns once a page has opened, so the count of one
  // below is not simply the count from before.
  await openWindowFor(first, "gone");
  await expect.poll(() => riziro.windows().length).toBe(1);
  await first.getByText("目标窗口已关闭").waitFor();
});

test("a conversation goes into its own window with what is being written, and comes back", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const first = await riziro.mainWindow();
  await first.evaluate(() => window.desktopAPI.createConversation("周报"));
  await conversationIn(first).click();
  await composerOf(first).fill("写到一半");
  await tabOf(first).click({ button: "right" });
  await first.getByRole("menuitem", { name: "在新窗口打开" }).click();
  await expect.poll(() => tabOf(first).count()).toBe(0);
  // Taken as soon as the tab has left the first window, so the new window must exist by then.
  const second = riziro.windows().find((page) => page !== first)!;
  await expect.poll(() => isUsable(second)).toBe(true);
  await reachWithPointer(second);
  // The draft has to arrive without having been sent.
  await expect.poll(() => editorOf(second).innerText()).toBe("写到一半");
  // Puts the caret behind the text, so that what is typed next continues it.
  await composerOf(second).press("End");
  await second.keyboard.type("，继续写");

  await conversationIn(first).click({ button: "right" });
  await first.getByRole("menuitem", { name: "移到此窗口" }).click();
  await tabOf(first).waitFor();
  // The text comes back with what was added in the other window.
  await expect.poll(() => editorOf(first).innerText()).toBe("写到一半，继续写");
  // The other window has nothing left to show.
  await expect.poll(() => riziro.windows().length).toBe(1);
});

test("what is being written outlives its conversation, which another window deletes", async ({ startRiziro }) => {
  const { first, second, conversationId } = await openTwoWindows(await startRiziro());
  await composerOf(second).click();
  await second.keyboard.type("写到一半");
  await first.evaluate((id) => window.desktopAPI.deleteConversation(id), conversationId);
  await second.getByText("「周报」已被删除").waitFor();
  // Nothing is clicked before this. The caret must still be in the text after the conversation is
  // gone, or these keys would be lost.
  await second.keyboard.type("，接着写");
  await expect.poll(() => editorOf(second).innerText()).toContain("写到一半，接着写");
  // The text is kept, but the tab of the deleted conversation is not.
  await expect.poll(() => tabOf(second).count()).toBe(0);
});

test("the same holds for what an agent was to be told", async ({ startAgent }) => {
  const { page, sessionId } = await startAgent();
  await composerOf(page).click();
  await page.keyboard.type("写到一半");
  // Here the session is deleted from the same window, through the API, while its text is still
  // unsent.
  await page.evaluate((id) => window.desktopAPI.deleteAgentSession(id), sessionId);
  await page.getByText("没有发出的文字移到了新的会话里").waitFor();
  // Again without a click: the keyboard has to follow the text into the new session.
  await page.keyboard.type("，接着写");
  await expect.poll(() => editorOf(page).innerText()).toContain("写到一半，接着写");
});
