/*
 * Plays a person who hears the screen: startScreenReader gives told, what has been announced, and
 * focused, the role, name and description of the element with the focus. The provider's replies
 * are scripted with play before the message that needs them is sent, and promises made with
 * Promise.withResolvers hold a reply back until the page has reached a certain state. The tests
 * then go on by keys and compare what is heard at each stop. Both values are polled, since
 * announcements come after the event that causes them.
 */
import { expect } from "vitest";
import { askedCommand } from "../tools/testing/asked-command";
import { askAgent, bannerOf, bash, reply, turnHasEnded, isRead } from "./frame/agent";
import { send } from "./frame/chat";
import { startScreenReader } from "./frame/screen-reader";
import { savedSettings } from "./frame/settings";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

/**
 * 列表 is the second option, which is what the single ArrowDown in the first test has to reach.
 */
const question = {
  question: "用哪种格式？",
  header: "格式",
  multiSelect: false,
  options: [
    { label: "表格", description: "便于比较" },
    { label: "列表", description: "便于阅读" },
  ],
};

test("who hears the screen answers an agent, reads a long reply and changes a setting", async ({ startAgent }) => {
  const { page, provider, riziro } = await startAgent({ permissionMode: "auto" });
  const { told, focused } = await startScreenReader(page);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const isAllowed = Promise.withResolvers<void>();
  // The replies are used in this order: a command that needs consent, a question that waits for
  // isAllowed, and a closing text. Its 600 repeated characters make it long, so the announcement
  // gives its length and the key for reading it from the start.
  provider.play(
    reply(bash("rm -rf ~/build")),
    reply({ after: isAllowed.promise }, { call: "AskUserQuestion", with: { questions: [question] } }),
    reply({ say: `整理好了。\n\n${"这一段很长。".repeat(100)}` }),
  );
  await send(page, "开始");

  // What would be done, and how to answer.
  await expect
    .poll(told)
    .toMatch(/危险操作需要确认：.*rm -rf ~\/build.*按 Esc 后回答：Enter 允许 · Shift\+Tab 到其他按钮/);
  // Escape leads from the message field to the first button of the request. Shift+Tab and Tab then
  // go to 拒绝 and back, so Enter falls on 允许.
  await press("Escape");
  await expect.poll(focused).toMatch(/^button 允许 .*rm -rf ~\/build/);
  await press("Shift+Tab");
  await expect.poll(focused).toMatch(/^button 拒绝/);
  await press("Tab");
  await isRead(page);
  await press("Enter");
  // A question that took the place of this request would get the keys, which says it in another way.
  await bannerOf(page).waitFor({ state: "detached" });
  isAllowed.resolve();

  await expect.poll(told).toMatch(/Agent 需要你的回答：.*用哪种格式？.*表格.*列表/);
  // Escape enters the options at the first one and the arrow goes to the second.
  await press("Escape", "ArrowDown");
  await expect.poll(focused).toMatch(/^option 2 ?列表 ?便于阅读/);
  // The arrow came at once, and Enter after a look.
  await isRead(page);
  await press("Enter");

  // The s flag lets the dot cross line ends, as the reply and the note on its length need not
  // stand on one line.
  await expect.poll(told).toMatch(/整理好了。.*回复共 \d+ 字，按 Page Up 从头阅读/s);
  await turnHasEnded(page);
  await expect.poll(focused).toMatch(/^textbox 消息/);
  // From the message field Page Up goes to the newest message, the reply, and once more to the one
  // before it, which the person wrote.
  await press("PageUp");
  await expect.poll(focused).toMatch(/^article 回复/);
  await press("PageUp");
  await expect.poll(focused).toMatch(/^article 你/);

  await press("Control+,");
  await expect.poll(focused).toMatch(/^searchbox 搜索设置/);
  await page.keyboard.type("朗读终端");
  // Enter takes what the search has found, so the result must be there before the key.
  await page.getByRole("option", { name: "使用偏好" }).waitFor();
  await press("Enter");
  await expect.poll(focused).toMatch(/^switch 朗读终端/);
  await press("Space");
  // Asks for what has been saved, since a switch that merely looks turned on would not be enough.
  await expect.poll(() => savedSettings(riziro)).toMatchObject({ terminalScreenReaderEnabled: true });
});

test("who hears the screen knows what they agree to, what is planned when, and which keys do what", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent({ permissionMode: "plan" });
  const { told, focused } = await startScreenReader(page);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // The first three replies serve the turn that 先做计划 begins: the plan, a command and a closing
  // word. The last two serve 写下来, which creates a file.
  provider.play(
    reply({ call: "ExitPlanMode", with: { plan: "# 计划" } }),
    reply(bash(askedCommand("one"))),
    reply({ say: "好。" }),
    reply({ call: "Write", with: { file_path: "新的.md", content: "新的" } }),
    reply({ say: "写好了。" }),
  );
  await send(page, "先做计划");
  await bannerOf(page).getByText("Agent 计划待审批").waitFor();
  await press("Escape");
  // No arrow is pressed here: for a plan Escape leads straight to the second option.
  await expect.poll(focused).toMatch(/^option 2 ?批准并自动审批/);
  await isRead(page);
  await press("Enter");
  await bannerOf(page).getByText(askedCommand("one"), { exact: true }).waitFor();
  await page.getByRole("button", { name: "本次会话总是允许" }).focus();
  // The single dot at the end demands at least one character after the colon, so an empty scope
  // would fail.
  await expect.poll(focused).toMatch(/^button 本次会话总是允许 总是允许的范围：./);
  await isRead(page);
  // Tab goes on to the next button, so Enter answers there and 总是允许 is not used.
  await press("Tab", "Enter");
  await turnHasEnded(page);

  await askAgent(page, "写下来");
  await page.getByRole("button", { name: "回退到这里" }).press("Enter");
  // The description has to name both the message and the file 新的.md, which going back would
  // delete. Escape leaves both as they are.
  await expect.poll(focused).toMatch(/^button 回退 对话 .*写下来.*将删除.*新的\.md/);
  await press("Escape");

  await press("Control+Shift+F");
  await page.keyboard.type("走失的猫");
  await expect.poll(told).toContain("没有找到“走失的猫”");
  await press("Escape", "Escape");

  await page.evaluate(async () => {
    // setHours returns milliseconds, counted in the time zone of the page because this runs there.
    // 3 600 000 ms are one hour, hence 15:00 – 16:00 below.
    const startAt = new Date().setHours(15, 0, 0, 0);
    await window.desktopAPI.createCalendarEvent({ title: "评审", startAt, endAt: startAt + 3_600_000 });
  });
  await page.getByRole("button", { name: /^日程，/ }).press("Enter");
  await page.getByRole("button", { name: "评审" }).focus();
  await expect.poll(focused).toMatch(/^button 评审 .* 15:00 – 16:00/);

  await openSettings(page, "快捷键");
  await page.getByRole("button", { name: "录制 global-search 的快捷键" }).focus();
  await expect.poll(focused).toMatch(/^button 录制 global-search 的快捷键 全局搜索 Ctrl ?\+ ?Shift ?\+ ?F/);
});

test("a short reply is read when it is whole, also when what draws it is loaded only then", async ({ startChat }) => {
  const { page, provider } = await startChat();
  const drawing = Promise.withResolvers<void>();
  // Holds back the script that draws the conversation until drawing is resolved. The reload comes
  // afterwards, so that the page asks for the script again and meets this route.
  await page.route(/chat-timeline/, async (route) => drawing.promise.then(() => route.continue()));
  await page.reload();
  const { told } = await startScreenReader(page);
  const isSeen = Promise.withResolvers<void>();
  // The reply waits for isSeen. Otherwise it could be over before the 停止 button was looked for,
  // and that wait would never end.
  provider.play({ steps: [{ after: isSeen.promise }, { say: "第一句。第二句。" }] });
  await send(page, "你好");
  await page.getByRole("button", { name: "停止" }).waitFor();
  isSeen.resolve();
  // The turn is over here while the drawing script is still held. Only after that is it let
  // through, and the whole reply must still be heard.
  await page.getByRole("button", { name: "停止" }).waitFor({ state: "detached" });
  drawing.resolve();
  await expect.poll(told).toContain("第一句。第二句。");
});

test("who hears the screen is told of a session that waits, comes to it, and always knows in which one they are", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent({ permissionMode: "auto" });
  const { told, focused } = await startScreenReader(page);
  const isElsewhere = Promise.withResolvers<void>();
  // Both replies are tied by when to requests whose text contains 清理, so a request about something
  // else cannot use them up.
  provider.play(
    { ...reply({ after: isElsewhere.promise }, bash("rm -rf ~/build")), when: ({ text }) => text.includes("清理") },
    { ...reply({ say: "公式 $$a^2$$ 和\n\n## 小结\n\n清理好了。" }), when: ({ text }) => text.includes("清理") },
  );
  await send(page, "清理");
  await expect.poll(told).toContain("Agent 正在工作");
  // The person must have left the session before isElsewhere lets the command come. So the request
  // arises out of their sight and is told with the name of the session and the way to it.
  await page.keyboard.press("Control+w");
  await expect.poll(told).toContain("草稿纸");
  isElsewhere.resolve();

  await expect.poll(told).toMatch(/需要确认：.*清理.*rm -rf ~\/build.*按 Alt\+T 后可以选择“查看”/);
  // The settings give way to the session.
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog", { name: "设置" }).waitFor();
  await page.keyboard.press("Alt+t");
  await expect.poll(focused).toMatch(/^button 查看/);
  await page.keyboard.press("Enter");
  await expect.poll(told).toMatch(/危险操作需要确认：.*rm -rf ~\/build/);
  await expect.poll(focused).toMatch(/^textbox 消息/);
  await isRead(page);
  // As in the first test, Escape goes to the first button, 允许, and Enter presses it.
  await page.keyboard.press("Escape");
  await page.keyboard.press("Enter");

  // From what has been found the keys go on, and from inside a message to its beginning.
  await expect.poll(told).toContain("清理好了。");
  await turnHasEnded(page);
  await page.keyboard.press("Control+f");
  await page.keyboard.type("小结");
  await page.getByRole("option", { name: "小结" }).waitFor();
  await page.keyboard.press("Enter");
  // The name of the message is plain text: the formula has lost its dollar signs and the heading
  // its marks.
  await expect.poll(focused).toMatch(/^article 回复：公式 a\^2 和 小结 清理好了。/);
  // Pressing the button puts the focus inside the last message. Page Up then goes to the beginning
  // of this same message and not to the one before.
  await page.getByRole("article").last().getByRole("button", { name: "复制" }).last().press("Enter");
  await expect.poll(told).toContain("已复制");
  await page.keyboard.press("PageUp");
  await expect.poll(focused).toMatch(/^article 回复/);
});

test("a reply is read however late the page draws it, and who stops hears that the next message waits", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent();
  const { told } = await startScreenReader(page);
  const devtools = await page.context().newCDPSession(page);
  // Makes the page ten times slower, so that drawing the formula lags well behind the reply. Rate
  // 1 below is full speed again, for the rest of the test.
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 10 });
  provider.play(reply({ say: "公式 $a^2$ 在此。" }));
  await send(page, "快");
  await expect.poll(told).toContain("公式 a^2 在此。");
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  await turnHasEnded(page);

  // After 慢 this turn does not end by itself, so 下一条 has to queue. The keys for stopping come only
  // once the queued message is shown.
  provider.play(reply({ say: "慢" }, "silence"));
  await send(page, "慢");
  await expect.poll(told).toContain("Agent 正在工作");
  await send(page, "下一条");
  await page.getByRole("group", { name: "下一条" }).getByRole("button", { name: "删除" }).waitFor();
  await page.keyboard.press("Control+Shift+Backspace");
  await expect.poll(told).toContain("排队的消息已暂停");
});

test("what lies behind a dialog goes as a whole for who listens, and comes back", async ({ startAgent }) => {
  const { page } = await startAgent();
  const { focused } = await startScreenReader(page);
  // Some elements are inert even without a dialog. Their number is the measure for the end, and
  // the check that it is above zero keeps that comparison from being empty.
  const inertByItself = await page.locator("[inert]").count();
  await page.keyboard.press("Control+,");
  await expect.poll(focused).toMatch(/^searchbox 搜索设置/);
  // Counts the buttons under #root that have no inert ancestor. None may be left while the dialog
  // is open.
  expect(await page.locator("#root button:not([inert] *)").count()).toBe(0);
  // Without a focus for a moment, readers would begin with the title of the page.
  const holders = await page.evaluateHandle(() => {
    const seen: (string | undefined)[] = [];
    const look = () => seen.push(document.activeElement?.tagName);
    // Looks whenever a direct child of the body comes or goes, as dialogs do. The extra microtask
    // lets work that is already queued, such as moving the focus, go first. BODY in the list would
    // mean that nothing had the focus at that moment.
    new MutationObserver(() => queueMicrotask(look)).observe(document.body, { childList: true });
    return seen;
  });
  await page.keyboard.press("Escape");
  await expect.poll(focused).toMatch(/^textbox 消息/);
  // A question that is taken away as soon as it is answered.
  await page.evaluate(() => window.desktopAPI.createTodo({ title: "写信" }));
  await page.getByRole("button", { name: "Todo，" }).press("Enter");
  await page.getByRole("button", { name: "删除 写信" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).press("Enter");
  await expect.poll(focused).toMatch(/^button 删除 写信/);
  expect(await holders.jsonValue()).not.toContain("BODY");
  // An empty list would satisfy the check above without having seen anything.
  expect((await holders.jsonValue()).length).toBeGreaterThan(0);
  expect(inertByItself).toBeGreaterThan(0);
  await expect.poll(() => page.locator("[inert]").count()).toBe(inertByItself);
});
