/*
 * Follows a conversation through edits, second replies, reloads, stops and restarts, and compares
 * the page with the stored messages and with what the provider was asked. Texts that matter stand
 * in 〈〉, and `shown` gives them back without the brackets in the order of the page. Queued scripts
 * are used up one per request, so their order has to be that of the questions. A script with
 * "silence" keeps its reply open until something ends it.
 */
import { expect } from "vitest";
import { act, ask, composerOf, editorOf, replyHasEnded, send, shown, storedMessages } from "./frame/chat";
import { focused, tabTo } from "./frame/keyboard";
import { test } from "./frame/test";

/**
 * One script for each text, so `says("a", "b")` answers two requests and not one request twice.
 */
const says = (...texts: string[]) => texts.map((say) => ({ steps: [{ say }] }));
test("an edited question and a second reply are branches, and all is there after a restart", async ({
  startChat,
  startRiziro,
}) => {
  const { page, provider, riziro } = await startChat();
  // In the order of use: two questions, the edited question, and the one that is sent again.
  provider.play(...says("〈答一〉", "〈答二〉", "〈答改〉", "〈再答〉"));
  await ask(page, "〈问一〉");
  await ask(page, "〈问二〉");

  await act(page, "问一", "编辑后重发");
  const edited = page.getByPlaceholder("编辑消息...");
  await edited.fill("〈问改〉");
  // The unsent edit has to outlive a reload that follows at once.
  await page.reload();
  await act(page, "问一", "编辑后重发");
  await expect.poll(() => edited.inputValue()).toBe("〈问改〉");
  await edited.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问改", "答改"]);
  await replyHasEnded(page);
  // Two rounds and the edited one make three questions and three replies. An edit adds a branch
  // and removes nothing.
  expect(storedMessages(riziro)).toHaveLength(6);

  await act(page, "问改", "上一个版本");
  // Going back to the first version brings back all that followed it, not just the question
  // itself.
  await expect.poll(() => shown(page)).toEqual(["问一", "答一", "问二", "答二"]);
  await act(page, "问二", "重新发送");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一", "问二", "再答"]);
  await replyHasEnded(page);
  await act(page, "再答", "删除");
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => shown(page)).not.toContain("再答");

  await riziro.stop();
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  // With the second reply deleted, its place is taken by the earlier one, and this choice of
  // branch holds after a restart.
  await expect.poll(() => shown(again)).toEqual(["问一", "答一", "问二", "答二"]);
  await act(again, "问一", "下一个版本");
  await expect.poll(() => shown(again)).toEqual(["问改", "答改"]);
});

test("model, thinking and how much is sent along are the user's choice", async ({ startChat }) => {
  const { page, provider } = await startChat({
    conversations: [{ title: "长谈", messages: ["甲", "乙", "丙", "丁"] }],
  });
  const lastAsked = () => {
    // Counts streamed requests alone, so that others, such as one for a title, do not pass for the
    // question. Throws if there was none.
    const { model, body } = provider.requests.findLast(({ body }) => (body as { stream?: boolean }).stream)!;
    const { messages, thinking } = body as { messages: unknown[]; thinking?: { type: string } };
    // Thinking counts as off both when the field is missing and when it says so.
    return { model, messages: messages.length, isThinking: thinking !== undefined && thinking.type !== "disabled" };
  };
  await ask(page, "第一问");
  // Four earlier messages and the question make five.
  expect(lastAsked()).toEqual({ model: "riziro-small", messages: 5, isThinking: false });

  await page.getByRole("button", { name: /^模型：/ }).press("Enter");
  await page.getByRole("combobox", { name: "搜索模型" }).fill("large");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "模型：Riziro Large" }).waitFor();
  // Whoever has picked a model by keyboard can type on without a click.
  await expect.poll(() => editorOf(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await page.getByRole("button", { name: "开启思考模式" }).click();
  await page.getByRole("button", { name: "上下文：全部历史" }).click();
  // Home goes to the lowest step and the arrow one up from it. That sends one earlier round along,
  // so the request has three messages: question, reply and the new question.
  await page.getByRole("slider").press("Home");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Escape");
  await ask(page, "第二问");
  expect(lastAsked()).toEqual({ model: "riziro-large", messages: 3, isThinking: true });

  await page.keyboard.press("ControlOrMeta+K");
  await ask(page, "第三问");
  // The divider cuts off all that came before, whatever the slider says, and just the new question
  // is left.
  expect(lastAsked().messages).toBe(1);
  await page.getByRole("button", { name: "删除分隔线" }).click();
  await page.getByRole("button", { name: "删除分隔线" }).waitFor({ state: "detached" });
});

test("a reply goes on behind another tab and through a reload, and stops with its key", async ({ startChat }) => {
  const { page, provider, riziro } = await startChat({ conversations: [{ title: "甲" }, { title: "乙" }] });
  provider.play({ steps: [{ say: "〈写到一半〉" }, "silence"] });
  await send(page, "〈请写〉");
  await expect.poll(() => shown(page)).toEqual(["请写", "写到一半"]);

  await page.getByRole("tab", { name: "乙" }).click();
  await expect.poll(() => shown(page)).toEqual([]);
  await page.getByRole("tab", { name: "甲" }).click();
  // The reload is put off by a timer so that `evaluate` can return before its page goes. The wait
  // for the load starts first, or the event could be missed.
  await Promise.all([page.waitForEvent("load"), page.evaluate(() => void setTimeout(() => location.reload()))]);
  await expect.poll(() => shown(page)).toEqual(["请写", "写到一半"]);

  await page.getByRole("button", { name: /^停止/ }).waitFor();
  await page.keyboard.press("ControlOrMeta+Shift+Backspace");
  await page.getByText("（已中止）").waitFor();
  await expect.poll(() => storedMessages(riziro).at(-1)).toMatchObject({ content: "〈写到一半〉", stopped: true });

  await composerOf(page).fill("下一问");
  // The same key with no reply running must leave the draft alone.
  await page.keyboard.press("ControlOrMeta+Shift+Backspace");
  expect(await editorOf(page).innerText()).toBe("下一问");
});

test("who writes on in the moment when a reply stops or ends sees it stay above the next question", async ({
  startChat,
}) => {
  const { page, provider } = await startChat();
  // The first reply runs until it is stopped, the second ends by itself half a second after its
  // text, and the third stays open.
  provider.play(
    { steps: [{ say: "〈答一〉" }, "silence"] },
    { steps: [{ say: "〈答二〉" }, { waitMs: 500 }] },
    { steps: [{ say: "〈答三〉" }, "silence"] },
  );
  await send(page, "〈问一〉");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一"]);
  await composerOf(page).fill("〈问二〉");
  // No wait between the two keys: the question is sent while the stopped reply may still be
  // closing.
  await page.keyboard.press("ControlOrMeta+Shift+Backspace");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一", "问二", "答二"]);

  await composerOf(page).fill("〈问三〉");
  // Runs inside the page, to hit the first moment in which sending is possible. Enter is tried
  // again on each turn of the timer until the field is empty, which means that the question was
  // taken.
  await editorOf(page).evaluate(async (field) => {
    while (field.textContent) {
      field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
      await new Promise((resolve) => setTimeout(resolve));
    }
  });
  await expect.poll(() => shown(page)).toEqual(["问一", "答一", "问二", "答二", "问三", "答三"]);
});

test("a conversation whose model is gone sends nothing elsewhere, and keeps what was written", async ({
  startChat,
}) => {
  const { page, provider } = await startChat({ providers: ["anthropic-compatible", "custom"] });
  await ask(page, "你好");
  // Switches off the channel in use. The other one stays on and would be a tempting substitute,
  // but must not get the question.
  await page.evaluate(() => window.desktopAPI.updateChannel("anthropic-compatible", { enabled: false }));
  await page.getByRole("button", { name: "选择模型" }).waitFor();
  await send(page, "还在吗");
  await page.getByText("当前模型不可用，请重新选择已启用的 Chat 模型").waitFor();
  await expect.poll(() => editorOf(page).evaluate((field) => field.textContent)).toBe("还在吗");
  expect(JSON.stringify(provider.requests)).not.toContain("还在吗");
});

test("after a quit or a kill in the middle of a reply the conversation says what happened, and goes on", async ({
  startChat,
  startRiziro,
}) => {
  // With a title: a request for one that the quit cuts off is asked again as a stream, and would take a script.
  const { page, provider, riziro } = await startChat({ conversations: [{ title: "中断" }] });
  const halfReply = (say: string) => ({ steps: [{ say }, "silence" as const] });
  // One reply that breaks off after some text, one with no text at all, and one for the question
  // sent again.
  provider.play(halfReply("〈半句〉"), { steps: ["silence"] }, ...says("〈补答〉"));
  await send(page, "〈问一〉");
  await expect.poll(() => shown(page)).toEqual(["问一", "半句"]);
  await riziro.stop();

  const second = await startRiziro({ home: riziro.home });
  const afterQuit = await second.mainWindow();
  await afterQuit.getByText("（已中止）").waitFor();
  await send(afterQuit, "〈问二〉");
  // The request has to be out before the kill, so that it is a reply that gets lost and not the
  // sending.
  await expect.poll(() => JSON.stringify(provider.requests.at(-1))).toContain("问二");
  await second.kill();

  const asked = provider.requests.length;
  const afterKill = await (await startRiziro({ home: riziro.home })).mainWindow();
  await afterKill.getByText("这个问题还没有得到回复").waitFor();
  // Starting again must not ask by itself. The user decides, with the button below.
  expect(provider.requests).toHaveLength(asked);
  await afterKill.getByRole("button", { name: "重新发送" }).last().press("Enter");
  await expect.poll(() => shown(afterKill)).toEqual(["问一", "半句", "问二", "补答"]);
});

test("a question is asked, changed and taken back to its first version by keyboard alone", async ({ startChat }) => {
  const { page, provider } = await startChat();
  // Backwards, since the buttons of the messages come before the field that has the focus.
  const backTo = (name: string) => tabTo(page, name, "Shift+Tab");
  provider.play(...says("〈答一〉", "〈答改〉"));
  await page.keyboard.press("ControlOrMeta+L");
  await page.keyboard.type("〈问一〉");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一"]);
  await replyHasEnded(page);

  await backTo("编辑后重发");
  await page.keyboard.press("Enter");
  await page.getByPlaceholder("编辑消息...").waitFor();
  await page.keyboard.press("ControlOrMeta+A");
  await page.keyboard.type("〈问改〉");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问改", "答改"]);
  await replyHasEnded(page);

  // Whoever has sent goes on writing.
  await expect.poll(() => focused(page)).toBe("消息");
  await backTo("上一个版本");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一"]);
  // At the first version there is no earlier one to go to, so the focus moves on to the button for
  // the way forward instead of getting lost.
  await expect.poll(() => focused(page)).toBe("下一个版本");
});
