/*
 * Works the running app through chats with prepared messages and scripted replies, and checks the
 * ways to get about in them: the turn tree, jump buttons, searches, the side-by-side view and
 * hover previews. Sample words stand between 〈 and 〉, so that wordsIn can pick them out of
 * whatever else a message element shows. Replies are handed to provider.play before the send or
 * edit that uses them up. The page catches up with an action some time later, so most results are
 * polled. Steps within a test build on the state left by earlier ones, so they cannot be reordered
 * freely.
 */
import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import { ask, composerOf, messagesOf, replyHasEnded, send, storedMessages } from "./frame/chat";
import { focused } from "./frame/keyboard";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

/**
 * Makes one scripted reply per text, each with a single step: 〈答改〉 becomes { steps: [{ say: "〈答改〉"
 * }] }.
 */
const says = (...texts: string[]) => texts.map((say) => ({ steps: [{ say }] }));
/**
 * A message without brackets gives undefined and is not dropped, so a stray one still lengthens
 * the list and fails the comparison.
 */
const wordsIn = async (messages: Locator) => (await messages.allInnerTexts()).map((text) => /〈(.*)〉/.exec(text)?.[1]);
/**
 * Without exact, 并排模式 would also match 关闭并排模式. It has no effect when the name is a regular
 * expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const turn = (page: Page, words: string) => page.getByRole("treeitem", { name: `〈${words}〉` });
const circleOf = (node: Locator) => node.locator("text");
/** By a notice that has just come, once it has settled. */
const isCovered = (element: Locator) =>
  element.evaluate(async (own) => {
    const notices = [...document.querySelectorAll("[data-sonner-toast]")];
    await Promise.all(notices.flatMap((notice) => notice.getAnimations()).map(({ finished }) => finished));
    const { x, y, width, height } = own.getBoundingClientRect();
    // elementFromPoint gives the topmost element at the centre, so anything else there counts as a
    // cover, even a child of the element.
    return document.elementFromPoint(x + width / 2, y + height / 2) !== own;
  });
const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const isInView = (page: Page, text: string) =>
  page
    .getByRole("feed")
    .getByText(text)
    .evaluate((element) => {
      // Both rectangles are measured from the viewport, so they compare directly. A text that is
      // only partly inside the feed counts as out of view.
      const [own, log] = [element, element.closest("[role=feed]")!].map((each) => each.getBoundingClientRect());
      return own!.top >= log!.top && own!.bottom <= log!.bottom;
    });

test("the tree shows both branches of an edit, and switches and deletes by mouse and by keys", async ({
  startChat,
}) => {
  const { page, provider, riziro } = await startChat({
    conversations: [{ title: "分支", messages: ["〈问一〉", "〈答一〉", "〈问二〉", "〈答二〉"] }],
  });
  const shown = () => wordsIn(messagesOf(page));
  const turns = page.getByRole("treeitem");
  const card = page.getByRole("complementary", { name: "这一轮的内容" });
  // The edit uses the first reply. The second waits for 〈问三〉, says 〈一半〉 and then falls silent, so
  // it is still running when the tree is opened again.
  provider.play(...says("〈答改〉"), { steps: [{ say: "〈一半〉" }, "silence"] });
  await messagesOf(page).first().hover();
  await button(page, "编辑后重发").first().click();
  await page.getByPlaceholder("编辑消息...").fill("〈问改〉");
  await press(page, "Enter");
  await expect.poll(shown).toEqual(["问改", "答改"]);
  await replyHasEnded(page);

  await messagesOf(page).first().hover();
  await button(page, "查看历史版本").click();
  // Three turns: 问一 with 问二 after it, and 问改 as the other branch.
  await expect.poll(() => turns.count()).toBe(3);
  await circleOf(turn(page, "问二")).hover();
  await expect.poll(() => card.innerText()).toMatch(/用户消息\s+〈问二〉\s+助手回复（1 条）\s+〈答二〉/);
  await circleOf(turn(page, "问二")).click();
  await page.getByText("主视图已切换 (4 条消息)").waitFor();
  expect(await isCovered(circleOf(turn(page, "问改")))).toBe(false);
  await expect.poll(shown).toEqual(["问一", "答一", "问二", "答二"]);
  await expect.poll(() => turn(page, "问二").getAttribute("aria-current")).toBe("true");

  // Folding 问一 hides 问二, which takes three turns to two. Space then goes to whatever the click
  // left focused, and unfolds it.
  await turn(page, "问一").locator("[data-collapse-toggle]").click();
  await expect.poll(() => turns.count()).toBe(2);
  await press(page, "Space");
  await expect.poll(() => turns.count()).toBe(3);

  // A drag that begins on a turn moves the tree and switches nothing.
  await circleOf(turn(page, "问改")).hover();
  const before = (await circleOf(turn(page, "问改")).boundingBox())!;
  await page.mouse.down();
  const [x, y] = [before.x + before.width / 2, before.y + before.height / 2];
  // The hover left the pointer at the centre of the circle, so ending 120 pixels lower must carry
  // the tree down by 120 as well.
  await page.mouse.move(x - 40, y + 120, { steps: 4 });
  await page.mouse.up();
  // With 0 digits, toBeCloseTo accepts a difference of less than half a pixel.
  await expect.poll(async () => (await circleOf(turn(page, "问改")).boundingBox())!.y - before.y).toBeCloseTo(120, 0);
  await button(page, "放大").click();
  // Waits until the zoom is stored before the dialog closes, because the reopened tree is expected
  // to show 125%.
  await page.waitForFunction(() => Object.values(localStorage).some((value) => value.includes('"scale":1.25')));
  await press(page, "Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await shown()).toEqual(["问一", "答一", "问二", "答二"]);

  await send(page, "〈问三〉");
  await page.getByText("〈一半〉").waitFor();
  await button(page, "对话节点树").press("Enter");
  await expect.poll(() => focused(page)).toBe("对话轮次");
  expect(await page.getByLabel("缩放比例").innerText()).toBe("125%");
  await press(page, "Home", "ArrowRight", "Enter", "Delete");
  await page.locator("[data-sonner-toast]").getByText("正在生成回复").waitFor();
  // The running reply must survive the keys: one message with a live: id is still there.
  expect(await page.locator('[data-message-id^="live:"]').count()).toBe(1);
  await page.getByRole("dialog").getByRole("button", { name: "停止回复" }).press("Enter");
  await replyHasEnded(page);
  // Keys go to the focused element, so the next arrow has to wait until the tree has the focus
  // back from the stop button.
  await expect.poll(() => focused(page)).toBe("对话轮次");
  await press(page, "ArrowRight");
  await card.getByText("〈答改〉").waitFor();
  await press(page, "Enter");
  await expect.poll(shown).toEqual(["问改", "答改"]);
  // The reply is stored with the half it had said, although the view has moved to the other
  // branch.
  expect(storedMessages(riziro).at(-1)).toMatchObject({ content: "〈一半〉", stopped: true });

  await press(page, "ArrowLeft", "ArrowDown", "Delete");
  // Deleting 问二 takes what follows it too: 问二, 答二, 问三 and the half reply make four.
  await page.getByRole("alertdialog").getByText("将删除 4 条消息").waitFor();
  await press(page, "Enter");
  await expect.poll(() => turns.count()).toBe(2);
  await expect.poll(() => focused(page)).toBe("对话轮次");
  await circleOf(turn(page, "问改")).click({ button: "right" });
  await page.getByRole("menuitem", { name: "删除这一轮及后续" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(shown).toEqual(["问一", "答一"]);
  await expect.poll(() => storedMessages(riziro)).toHaveLength(2);
});

test("every one of 10,000 messages can be reached, and few are ever drawn", async ({ startChat }) => {
  const messages = Array.from({ length: 10_000 }, (_, index) => `〈第${index + 1}条〉`);
  // Index 4,001 is message 4,002. Eighty paragraphs put its last sentence far below its top, so
  // showing the start of the message is not enough.
  messages[4_001] = `${"很长的回答。\n\n".repeat(80)}藏着 C++ 的一句`;
  const { page, provider } = await startChat({ conversations: [{ title: "长谈", messages }] });
  const bar = page.getByText("正在查看较早的消息");

  await button(page, "跳转到第 1 轮：〈第1条〉").click();
  await expect.poll(() => isInView(page, "〈第1条〉")).toBe(true);
  // 10,000 less 9,976 leaves 24 messages from the first to the end of what is loaded.
  expect(await bar.innerText()).toContain("后面还有 9976 条");
  await page.getByRole("feed").hover();
  // The pattern takes numbers from 60 to 999, well past the 24 that the jump brought, so the wheel
  // must have loaded more.
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 600);
      // A slow page draws what comes only after more turns of the wheel.
      return page
        .getByRole("feed")
        .getByText(/〈第([6-9]\d|\d{3})条〉/)
        .count();
    })
    .toBeGreaterThan(0);
  await button(page, "回到最新消息").click();
  await expect.poll(() => isInView(page, "〈第10000条〉")).toBe(true);
  expect(await bar.count()).toBe(0);

  await composerOf(page).press("Control+f");
  await page.getByText("共 5000 轮").waitFor();
  // Small letters must find C++, and the plus signs must count as plain characters.
  await page.keyboard.type("c++");
  await page.getByText("有 1 条消息匹配").waitFor();
  await press(page, "Enter");
  await expect.poll(() => isInView(page, "藏着 C++ 的一句")).toBe(true);
  expect(await messagesOf(page).count()).toBeLessThan(200);

  // A message just before the loaded ones joins them.
  await press(page, "Control+f");
  await page.getByRole("searchbox").fill("第9950条");
  await page.getByText("有 1 条消息匹配").waitFor();
  await page.getByRole("option").click();
  await expect.poll(() => isInView(page, "〈第9950条〉")).toBe(true);
  expect(await bar.count()).toBe(0);
  // The last 60 are messages 9,941 to 10,000, with 9,950 among them, and they must follow each
  // other without a gap or a repeat. slice(1, -1) takes off the brackets, as wordsIn does.
  await expect
    .poll(async () => (await wordsIn(messagesOf(page))).slice(-60))
    .toEqual(messages.slice(-60).map((text) => text.slice(1, -1)));

  // Turn 2,501 begins at message 5,001, far from the end, so a question asked from there has to
  // bring the view back down to its answer.
  await button(page, /^跳转到第 2501 轮/).click();
  await bar.waitFor();
  provider.play(...says("〈新答〉"));
  await ask(page, "〈新问〉");
  await expect.poll(() => isInView(page, "〈新答〉")).toBe(true);

  await button(page, "并排模式").click();
  await button(page, "加载更早的消息").waitFor();
  expect(await messagesOf(page).count()).toBeLessThan(300);
  await button(page, "对话节点树").click();
  await turn(page, "新问").waitFor();
  expect(await page.getByRole("treeitem").count()).toBeLessThan(50);
  // Enter on the second turn shows the chat up to there. The columns are read one after the other,
  // so questions 1 and 3 come before answers 2 and 4.
  await press(page, "Home", "ArrowDown", "Enter");
  await expect.poll(() => wordsIn(messagesOf(page))).toEqual(["第1条", "第3条", "第2条", "第4条"]);
});

test("side by side a reply streams below the last divider; another conversation shows itself to who rests on it", async ({
  startChat,
}) => {
  const { page, provider } = await startChat({
    conversations: [
      { title: "并排", messages: ["〈问一〉", "〈答一〉"] },
      { title: "别处的对话，它的标题在标签页和侧栏里都放不下", messages: ["〈别问〉", "**〈别答〉**"] },
    ],
  });
  // Each feed gives one inner list in page order, so side by side a stretch of chat without
  // dividers gives two lists: questions, then answers.
  const columns = async () =>
    Promise.all((await page.getByRole("feed").all()).map((log) => wordsIn(log.locator("[data-message-role]"))));
  await button(page, "并排模式").press("Enter");
  await expect.poll(columns).toEqual([["问一"], ["答一"]]);
  await composerOf(page).press("Control+k");
  provider.play({ steps: [{ say: "〈一半〉" }, "silence"] });
  await send(page, "〈问二〉");
  // The divider set by Control+k gives the new turn a pair of feeds of its own. Removing it joins
  // the pairs while the reply is still unfinished.
  await expect.poll(columns).toEqual([["问一"], ["答一"], ["问二"], ["一半"]]);
  await button(page, "删除分隔线").click();
  await expect.poll(columns).toEqual([
    ["问一", "问二"],
    ["答一", "一半"],
  ]);
  await button(page, "关闭并排模式").click();
  await expect.poll(columns).toEqual([["问一", "答一", "问二", "一半"]]);

  const preview = page.getByRole("complementary", { name: "对话预览" });
  const row = page.getByRole("list", { name: "对话", exact: true }).getByRole("button", { name: "别处" });
  const tab = page.getByRole("tab", { name: "别处" });
  await row.hover();
  // The stored answer is bold, and its asterisks would break this match, so the preview has to
  // render Markdown. The $ allows nothing after it.
  await expect.poll(() => preview.innerText()).toMatch(/放不下\s+2 条\s+〈别问〉\s+〈别答〉$/);
  expect(await page.getByRole("tooltip").count()).toBe(0);
  await press(page, "Escape");
  await preview.waitFor({ state: "detached" });
  await tab.hover();
  await preview.getByText("〈别答〉").waitFor();
  expect(await page.getByRole("tooltip").count()).toBe(0);
  // The pointer goes onto the preview first, so what closes it next is leaving the preview itself.
  await preview.getByText("〈别答〉").hover();
  await composerOf(page).hover();
  await preview.waitFor({ state: "detached" });
  await page.getByRole("tab", { name: "并排" }).press("ArrowRight");
  await preview.getByText("〈别答〉").waitFor();

  await openSettings(page, "使用偏好");
  await page.getByRole("switch", { name: "悬停预览" }).click();
  await press(page, "Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The clock must be replaced before the hover, or timers started by it would not obey runFor.
  // Two seconds then pass at once.
  await page.clock.install();
  await row.hover();
  await page.clock.runFor(2_000);
  expect(await preview.count()).toBe(0);
});

test("the search through all conversations leads to the message itself", async ({ startChat }) => {
  const messages = Array.from({ length: 200 }, (_, index) => (index === 40 ? "那只走失的猫" : `第 ${index} 条`));
  const { page } = await startChat({ conversations: [{ title: "别的" }, { title: "长谈", messages }] });
  await page.keyboard.press("ControlOrMeta+Shift+F");
  await page.getByRole("searchbox").fill("走失的猫");
  await page.getByRole("option", { name: "长谈" }).click();
  const found = messagesOf(page).filter({ hasText: "那只走失的猫" });
  await expect
    .poll(async () => {
      const { y } = (await found.boundingBox())!;
      return y > 0 && y < 600;
    })
    .toBe(true);
});
