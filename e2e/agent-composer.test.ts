/*
 * Tests what happens to a message between the composer and the agent: it is queued, moved, paused,
 * refused, retried or carried into a new conversation. Scripted replies are played in advance and
 * used up in order, while the prompts stored for the session show what was really sent and in
 * which order. Most checks compare these two with what the page displays. Replies that fall silent
 * keep a turn open, which gives the test time to fill the queue or to stop the run.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { Script } from "../tools/model-provider";
import { askedCommand } from "../tools/testing/asked-command";
import {
  askAgent,
  bannerOf,
  bash,
  isRead,
  nameOnDisk,
  reply,
  sessionInFront,
  storedAgentMessages,
  turnHasEnded,
  type Agent,
} from "./frame/agent";
import { composerOf, editorOf, lastAsked, messagesOf, send } from "./frame/chat";
import { dragBefore } from "./frame/drag";
import { test } from "./frame/test";

/**
 * The exact option concerns names given as strings. Playwright ignores it for a regular
 * expression, so a pattern such as /^模型与思考/ may match the beginning of a longer name.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const queueOf = (page: Page) => page.getByRole("region", { name: "排队的消息" }).getByRole("listitem");
const queued = async (page: Page) => (await queueOf(page).allInnerTexts()).map((text) => text.trim());
/**
 * Reads what has been stored, not what the page shows, so it also works while no tab is open.
 * Messages without a prompt text fall out through the empty array.
 */
const prompts = ({ riziro, sessionId }: Pick<Agent, "riziro" | "sessionId">) =>
  storedAgentMessages(riziro, sessionId).flatMap((message) => promptTextOf(message) ?? []);

/**
 * Waits for each row before sending the next text. The order of the queue is therefore the order
 * of the arguments. A turn has to be running, or the message would not stay in the queue.
 */
async function enqueue(page: Page, ...texts: string[]): Promise<void> {
  for (const text of texts) {
    await send(page, text);
    await queueOf(page).filter({ hasText: text }).waitFor();
  }
}

test.for(["pi", "claude"] as const)(
  "%s: queued messages go once and in order, and wait after a stop or a restart",
  async (runtime, { startAgent, startRiziro }) => {
    const agent = await startAgent({ runtime, permissionMode: "auto" });
    const { page, provider, riziro } = agent;
    const row = (text: string) => queueOf(page).filter({ hasText: text });
    // The replies follow the order after the drag: the command, the end of the first turn, then
    // the third message and only then the second. The command asks for permission, which holds the
    // turn while the queue is rearranged.
    provider.play(
      reply(bash(askedCommand("a"))),
      reply({ say: "一完成" }),
      reply({ say: "三完成" }),
      reply({ say: "二完成" }),
    );
    await send(page, "第一条");
    await bannerOf(page).waitFor();
    await enqueue(page, "第二条", "第三条", "重复的一条", "最后一条");
    await row("重复的一条").getByRole("button", { name: "删除" }).click();
    await row("重复的一条").waitFor({ state: "detached" });
    // Withdrawing takes the row out of the queue and puts its text into the composer. It is never
    // sent from there, so it must not turn up among the prompts below.
    await row("最后一条").getByRole("button", { name: "撤回到输入框" }).click();
    await expect.poll(() => editorOf(page).innerText()).toBe("最后一条");
    await dragBefore(row("第三条"), row("第二条"));
    await expect.poll(() => queued(page)).toEqual(["第三条", "第二条"]);
    await page.reload();
    // The same order after the reload shows that the rearranged queue does not live in the page
    // alone.
    await expect.poll(() => queued(page)).toEqual(["第三条", "第二条"]);

    // The turn goes on, and the queue after it, when the tab has been closed.
    await bannerOf(page).waitFor();
    await page.keyboard.press("Control+W");
    await composerOf(page).waitFor({ state: "detached" });
    // With the tab closed there is no banner to click, so the request is answered through the
    // desktop API with the ids that it carries itself.
    await page.evaluate(async () => {
      const { requestId, sessionId, runId } = (await window.desktopAPI.getPendingRequests()).permissions[0]!;
      await window.desktopAPI.respondPermission({ requestId, sessionId, runId, behavior: "allow", alwaysAllow: false });
    });
    // Neither the deleted nor the withdrawn message is among them, and the dragged one comes
    // before the second.
    await expect.poll(() => prompts(agent)).toEqual(["第一条", "第三条", "第二条"]);
    await page.locator("[data-riziro-navigation-item=session]").first().click();
    await page.getByText("二完成").waitFor();
    await turnHasEnded(page);

    // The first reply stays open until the interjection arrives, and the second until the stop.
    provider.play(reply({ say: "想一想" }, "silence"), reply({ say: "收到插话" }, "silence"));
    await send(page, "第四条");
    await page.getByText("想一想").waitFor();
    await enqueue(page, "第五条", "插一句");
    // Sends the later row ahead of 第五条, which stays in the queue and is what the stop then holds
    // back.
    await row("插一句").getByRole("button", { name: "立即发送" }).click();
    await page.getByText("收到插话").waitFor();
    await isRead(page);
    await button(page, "停止").click();
    await turnHasEnded(page);
    await button(page, "已暂停 · 继续").waitFor();

    // What follows the stop at once was not meant by it, and goes before what had waited.
    provider.play(reply({ say: "做到一半" }, "silence"), reply({ say: "改好了" }, "silence"));
    await send(page, "做成红色");
    await page.getByText("做到一半").waitFor();
    await composerOf(page).fill("改成蓝色");
    // Both events are raised within one call, so no round trip between test and page separates the
    // key from the stop. Two separate actions would leave time for the stop to be finished first.
    await page.evaluate(() => {
      document.querySelector<HTMLElement>("button[aria-label=停止]")!.click();
      const key = new KeyboardEvent("keydown", { key: "Enter", bubbles: true });
      document.querySelector("[aria-label=消息][contenteditable]")!.dispatchEvent(key);
    });
    await page.getByText("改好了").waitFor();
    await isRead(page);
    await button(page, "停止").click();
    await turnHasEnded(page);
    await button(page, "已暂停 · 继续").waitFor();

    await riziro.end();
    const again = await (await startRiziro({ home: riziro.home })).mainWindow();
    await button(again, "已暂停 · 继续").waitFor();
    const sent = ["第四条", "插一句", "做成红色", "改成蓝色"];
    // Skips the three prompts of the first part. The fifth message is not here yet: the restart
    // alone must not send it, only the click on the button that continues.
    expect(prompts(agent).slice(3)).toEqual(sent);
    provider.play(reply({ say: "五完成" }));
    await button(again, "已暂停 · 继续").click();
    await again.getByText("五完成").waitFor();
    expect(prompts(agent).slice(3)).toEqual([...sent, "第五条"]);
    expect(await queued(again)).toEqual([]);
    await turnHasEnded(again);

    // Somebody else begins a turn in the very moment of the key: the message waits for its end.
    provider.play(reply({ say: "别人的一轮" }, { waitMs: 500 }), reply({ say: "也收到了" }));
    await editorOf(again).fill("晚了一步");
    // The other message is sent without being awaited, and the key follows in the same call. The
    // page therefore handles the key before it can have had an answer about the other turn.
    await editorOf(again).evaluate((field, sessionId) => {
      void window.desktopAPI.sendAgentMessage({ sessionId, userMessage: "先到" });
      field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
    }, agent.sessionId);
    await again.getByText("也收到了").waitFor();
    expect(prompts(agent).slice(-2)).toEqual(["先到", "晚了一步"]);
    // Once in the conversation too, although the message was first taken for the next one and then
    // had to wait.
    expect(await messagesOf(again, "user").filter({ hasText: "晚了一步" }).count()).toBe(1);
    await turnHasEnded(again);
  },
);

test.for(["pi", "claude"] as const)(
  "%s: queued messages go when the agent has answered, whatever still runs in the background",
  async (runtime, { startAgent }) => {
    const agent = await startAgent({ runtime, permissionMode: "bypassPermissions" });
    const { page, provider, cwd } = agent;
    // Two commands wait for different files: the build in the background for go, the one in the
    // foreground for answer. The test can so end the agent's turn while the build still runs.
    const command = "until [ -e go ]; do sleep 0.1; done";
    const build = { call: "Bash", with: { command, description: "构建", run_in_background: true } };
    provider.play(
      reply(build),
      reply(bash("until [ -e answer ]; do sleep 0.1; done")),
      reply({ say: "等构建结束" }),
      reply({ say: "二完成" }),
      reply({ say: "三完成" }),
    );
    await send(page, "第一条");
    await page.getByRole("region", { name: "运行中任务" }).getByRole("listitem").filter({ hasText: "构建" }).waitFor();
    await enqueue(page, "第二条", "第三条");
    // Only the foreground command ends now. Both queued messages have to be answered while go is
    // still missing.
    writeFileSync(path.join(cwd, "answer"), "");
    await page.getByText("三完成").waitFor();
    expect(prompts(agent)).toEqual(["第一条", "第二条", "第三条"]);
    // The reply has to be ready before the file is written, because the end of the build makes the
    // agent speak again.
    provider.play(reply({ say: "构建好了" }));
    writeFileSync(path.join(cwd, "go"), "");
    await page.getByText("构建好了").waitFor();
    await turnHasEnded(page);
  },
);

test("a queue that two windows know sends each message once", async ({ startAgent }) => {
  const agent = await startAgent({ permissionMode: "auto" });
  const { page, provider, riziro } = agent;
  // The second window opens on a plain chat, so it knows of the session's queue without showing
  // that session.
  await page.evaluate(async () => {
    const { id } = await window.desktopAPI.createConversation("周报");
    await window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title: "周报" });
  });
  await expect.poll(() => riziro.windows().length).toBe(2);
  const second = riziro.windows().find((other) => other !== page)!;
  await composerOf(second).waitFor();

  const texts = ["第一条", "第二条", "第三条", "第四条", "第五条"];
  // One reply more than there are texts: the first message needs two, its command and its answer.
  provider.play(reply(bash(askedCommand("a"))), ...texts.map((text) => reply({ say: `${text}完成` })));
  await send(page, texts[0]!);
  await bannerOf(page).waitFor();
  await enqueue(page, ...texts.slice(1));
  await button(page, "允许").press("Enter");
  await page.getByText("第五条完成").waitFor();
  await turnHasEnded(page);
  expect(prompts(agent)).toEqual(texts);
  // The last request holds the whole conversation. The lookahead leaves out the agent's own words:
  // 第二条 counts, while the same characters in 第二条完成 do not. A message sent twice would appear twice
  // in the list.
  expect(lastAsked(provider).match(/第.条(?!完成)/g)).toEqual(texts);
  expect(await queued(page)).toEqual([]);
  // A second attempt by either window could also show itself as a message that failed, so both are
  // searched for that notice.
  for (const each of [page, second]) expect(await each.getByText("没有发出").count()).toBe(0);
});

test("a stop from elsewhere holds the queue too, until the person sends something", async ({ startAgent }) => {
  const agent = await startAgent({ permissionMode: "auto" });
  const { page, provider, sessionId } = agent;
  provider.play(reply({ say: "开始了" }, "silence"));
  await send(page, "第一条");
  await page.getByText("开始了").waitFor();
  await enqueue(page, "第二条");
  // Stops the run through the API and not with the button, as something other than this page's
  // composer would.
  await page.evaluate((id) => window.desktopAPI.stopAgent(id), sessionId);
  await button(page, "已暂停 · 继续").waitFor();

  provider.play(reply({ say: "清点完成" }));
  // The automation is bound to the same session, so its run takes place in this conversation. That
  // run begins and ends without letting the queue go, which is why the pause is checked again
  // afterwards.
  await page.evaluate(async (boundSessionId) => {
    const [workspace] = await window.desktopAPI.listAgentWorkspaces();
    const [channel] = await window.desktopAPI.listChannels();
    const { id } = await window.desktopAPI.createAutomation({
      name: "清点",
      prompt: "数一数",
      scheduleType: "interval",
      intervalMinutes: 60,
      workspaceId: workspace!.id,
      channelId: channel!.id,
      modelId: "riziro-small",
      boundSessionId,
    });
    await window.desktopAPI.runAutomationNow(id);
  }, sessionId);
  await page.getByText("清点完成").waitFor();
  await turnHasEnded(page);
  await button(page, "已暂停 · 继续").waitFor();

  // The message sent now goes first and the held one follows, hence the reply to the third before
  // the one to the second. The slice skips two prompts: the first message and the one of the
  // automation.
  provider.play(reply({ say: "三完成" }), reply({ say: "二完成" }));
  await page.evaluate((id) => window.desktopAPI.sendAgentMessage({ sessionId: id, userMessage: "第三条" }), sessionId);
  await page.getByText("二完成").waitFor();
  expect(prompts(agent).slice(2)).toEqual(["第三条", "第二条"]);
});

test("choices hold, a refused message returns with its files, and a failed turn can be tried again", async ({
  startAgent,
}) => {
  // The provider's answer reads this variable at each request, so a new value applies from the
  // next request on. Every change below is therefore made before the click that leads to a
  // request.
  let usualAnswer: Script = { refusal: { status: 401, message: "invalid x-api-key" } };
  const agent = await startAgent({
    permissionMode: "auto",
    providers: ["anthropic-compatible", "custom"],
    answer: () => usualAnswer,
  });
  const { page, provider, sessionId, cwd, core } = agent;
  const tiles = page.getByRole("list", { name: "待发送的附件" }).getByRole("listitem");

  await button(page, "Agent 内核：Pi").click();
  await page.getByRole("option", { name: "Claude" }).click();
  await button(page, "Agent 内核：Claude").waitFor();
  await button(page, /^模型与思考/).click();
  await expect.poll(() => page.getByRole("option", { name: "仅支持 Pi 引擎", disabled: true }).count()).toBe(2);
  // Home moves the slider to its lowest step, which the page names 低.
  await page.getByRole("slider", { name: "思考强度" }).press("Home");
  await page.getByText("思考强度已设为「低」").waitFor();
  await page.getByRole("option", { name: "Riziro Large", disabled: false }).click();
  await button(page, "模型与思考 · Riziro Large (低)").waitFor();
  await button(page, "预设：标准").click();
  await page.getByRole("option", { name: /^代码/ }).click();
  await button(page, "预设：代码").waitFor();
  await button(page, /^自动审批：/).waitFor();

  // The host refuses a file where the session's folder cannot be made.
  await page
    .locator("input[type=file]")
    .setInputFiles({ name: "数据.csv", mimeType: "text/csv", buffer: Buffer.from("a,1") });
  // Waits until the tile is no longer busy. Only then does the reload test a finished attachment
  // and not one still on its way.
  await tiles.and(page.locator("[aria-busy=false]")).waitFor();
  await page.reload();
  await tiles.waitFor();
  await button(page, /^模型与思考/).waitFor();
  // A plain file takes the place of the session's folder, so that no folder can be made under that
  // path. The parent is created first because writing the file needs it.
  rmSync(cwd, { recursive: true, force: true });
  mkdirSync(path.dirname(cwd), { recursive: true });
  writeFileSync(cwd, "");
  await send(page, "看看这份数据");
  await page.getByText("消息没有发出").waitFor();
  await expect.poll(() => editorOf(page).innerText()).toBe("看看这份数据");
  // The attachment is back in the composer and nothing of the attempt stays in the conversation.
  await expect.poll(async () => [await tiles.count(), await messagesOf(page).count()]).toEqual([1, 0]);
  // With the obstacle gone, the same text and file can go by the Enter key, without being entered
  // again.
  rmSync(cwd);

  await composerOf(page).press("Enter");
  await button(page, "重试").waitFor();
  await turnHasEnded(page);
  // The pattern covers the whole prompt, the list of files and then the text. The leading comma
  // skips the full match and keeps the captured path, under which the content must be found
  // unchanged.
  const [, file] = /^<attached_files>\n- 数据\.csv: (.+)\n<\/attached_files>\n\n看看这份数据$/.exec(
    prompts(agent)[0]!,
  )!;
  expect(readFileSync(file!, "utf8")).toBe("a,1");
  expect(lastAsked(provider)).toContain("riziro-large");
  // Once the session has a message, its kernel can no longer be changed.
  expect(await button(page, "Agent 内核：Claude").getAttribute("aria-disabled")).toBe("true");
  // This other refusal makes the retry fail as well, which leads to the offer to continue in a new
  // conversation.
  usualAnswer = { refusal: { status: 400, message: "Invalid `signature` in `thinking` block" } };
  await button(page, "重试").click();
  await expect.poll(() => prompts(agent).length).toBe(2);
  await turnHasEnded(page);
  usualAnswer = reply({ say: "看过了" });
  await button(page, "在新对话继续").last().click();
  await page.getByText("看过了").waitFor();
  const successorId = await sessionInFront(page);
  expect(successorId).not.toBe(sessionId);
  // What its agent makes of the file is its own.
  const [copy] = prompts({ ...agent, sessionId: successorId });
  // The new conversation gets the same prompt, but the path in it points into the folder of the
  // new session.
  expect(copy).toBe(prompts(agent)[0]!.replace(nameOnDisk(sessionId), nameOnDisk(successorId)));
  for (const name of [/^自动审批：/, "预设：代码", "Agent 内核：Claude"]) await button(page, name).waitFor();
  await turnHasEnded(page);

  provider.play(reply({ say: "不客气" }));
  // Playwright's keyboard cannot put files on the clipboard, so the events are built in the page,
  // each with its own data object. The names tell the pasted file from the dropped one.
  await editorOf(page).evaluate((field) => {
    const holding = (name: string) => {
      const data = new DataTransfer();
      data.items.add(new File(["x"], name));
      return data;
    };
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData: holding("贴.txt") }));
    field.dispatchEvent(new DragEvent("drop", { dataTransfer: holding("拖.txt"), bubbles: true }));
  });
  await askAgent(page, "谢谢");
  expect(lastAsked(provider)).toMatch(/贴\.txt.*拖\.txt/);
  // Compacting asks the model for a summary, which this reply provides. The search below must
  // still find what was said before it.
  provider.play(reply({ say: "摘要" }));
  await send(page, "/compact");
  await page.getByText("上下文已压缩").waitFor();
  await turnHasEnded(page);
  await page.keyboard.press("Control+F");
  await page.keyboard.type("看过");
  await page.getByText("这个会话里有 1 条消息匹配").waitFor();
  await page.keyboard.press("Enter");
  await page.locator("[data-revealed]").getByText("看过了").waitFor();

  // A Core has channels of its own.
  if (core) return;
  // Without its channel the session says so, and goes nowhere else by itself.
  await page.evaluate(() => window.desktopAPI.deleteChannel("anthropic-compatible"));
  await page.getByText("该会话绑定的渠道已被删除").waitFor();
  // Without a channel the composer is locked, so nothing can be sent by way of another one.
  expect(await composerOf(page).isEditable()).toBe(false);
  await button(page, "前往设置").click();
  await page.getByRole("region", { name: "模型渠道设置" }).waitFor();
});
