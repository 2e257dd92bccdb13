/** People write to their agent from DingTalk: over a real line, and on both real runtimes. */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentStreamEnvelope } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startDingTalkService, type DingTalkService } from "../../../tools/dingtalk-service";
import type { Question, Script } from "../../../tools/model-provider";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { MODEL, until, type AgentHost } from "./test-agent-host";
import { onDeskOrCore, PICTURE, startBotHost } from "./test-bots";
import { provideHome } from "./test-home";

provideHome();

const clientSecret = "ding-secret-0123456789";
let dingtalk: DingTalkService;
let host: AgentHost;

// The service comes first because its URL goes into the stubbed addresses. The host is started
// later, by startWithBot, when the stub is in place.
beforeEach(async () => {
  dingtalk = await startDingTalkService({ clientId: "ding-app", clientSecret });
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { dingtalk: dingtalk.url } }));
});
// Relies on host, which startWithBot sets, so each test has to call that before anything that can
// fail. The host ends first, while its service is still there.
afterEach(async () => {
  await host.end();
  await dingtalk.close();
});

/**
 * Without allowedUserIds nobody is on the list and the first person to write is a stranger. With
 * answer the model replies by function, otherwise by the scripts a test plays. It returns when the
 * line is open, so a message written next has a way in. The spaces around the account are
 * deliberate: the stored clientId is expected without them.
 */
async function startWithBot(runtime: AgentRuntime, allowedUserIds?: string[], answer?: (question: Question) => Script) {
  host = await startBotHost(runtime, answer && { answer });
  const bot = await host.page.call("bots:save", "dingtalk", {
    name: "小助手",
    enabled: true,
    account: " ding-app ",
    secret: clientSecret,
    defaultWorkspaceId: host.workspace.id,
    ...(allowedUserIds && { allowedUserIds }),
  });
  await until(() => dingtalk.lineCount() === 1);
  return bot;
}
const answersIn = (chatId = "cid-1") => dingtalk.answersIn(chatId);
/**
 * Searches everything the chat has received so far, not just what is new. A text that was already
 * sent satisfies it at once, so each wait needs words that have not appeared in that chat before.
 */
const answered = (text: string, chatId?: string) => until(() => answersIn(chatId).find((one) => one.includes(text)));

test.each<AgentRuntime>(["pi", "claude"])("on %s a stranger is let in, and gets work done", async (runtime) => {
  const { id: botId } = await startWithBot(runtime);
  await dingtalk.write({ text: "你好" });
  const status = async () => (await host.page.call("bots:list", "dingtalk")).bots.find((bot) => bot.id === botId)!;
  await expect.poll(status).toMatchObject({ status: "connected", refusedSenders: [{ userId: "staff-1" }] });
  // A stranger is told nothing in the chat. That they wrote can be seen only in the bot's status.
  expect(answersIn()).toEqual([]);

  // Declining takes the person off the list of refused senders. The restart and the second message
  // show that this is remembered: they write again and are not listed again.
  await host.page.call("bots:decline-sender", "dingtalk", botId, "staff-1");
  await host.restart();
  await until(() => dingtalk.lineCount() === 1);
  await dingtalk.write({ text: "在吗" });
  expect((await status()).refusedSenders).toEqual([]);
  await host.page.call("bots:allow-sender", "dingtalk", botId, "staff-1");
  // The words before the tool call and those after it reach the chat as one answer, 我看看。写好了, and
  // not as two.
  host.provider.play(
    { steps: [{ say: "我看看。" }, { call: "Bash", with: { command: "touch 周报.md" } }] },
    { steps: [{ say: "写好了" }] },
  );
  const id = await dingtalk.write({ text: "写周报" });
  await answered("我看看。写好了");
  // The platform may not have heard the acknowledgement.
  await dingtalk.write({ text: "写周报", id });

  host.provider.play({ steps: ["silence"] });
  await dingtalk.write({ text: "再写一份" });
  // The first turn asked the model twice, once before and once after its tool. This silent one is
  // the third, so the message repeated under the same id has not started a run.
  await until(() => host.asked().length === 3);
  await dingtalk.write({ text: "还有一份" });
  await answered("已告诉正在工作的 Agent");
  await dingtalk.write({ text: "/stop" });
  await answered("✅ 已停止 Agent");
  await until(() => host.page.call("agent:list-sessions").then((all) => all.some((one) => one.stoppedByUser)));
  // At the desk each run announces itself with a line of its own, on a Core it does not. The full
  // list below is therefore five answers at the desk and three on a Core, and the repeated message
  // appears in neither.
  const begun = onDeskOrCore([expect.stringMatching(/ → 钉钉-小助手会话: ⏳ Agent 处理中\.\.\.$/) as string], []);
  const heard = "👌 已告诉正在工作的 Agent。";
  expect(answersIn()).toEqual([...begun, "我看看。写好了", ...begun, heard, "✅ 已停止 Agent"]);

  // Nothing that a page can ask for holds the secret, and neither does the disk.
  const told = [await host.page.call("bots:list", "dingtalk"), host.page.received("bots:changed")];
  const stored = readFileSync(host.layout.dingtalkBotsPath, "utf8");
  // The pattern catches the value, which contains the word, and also any field named after it,
  // even an empty one.
  expect(JSON.stringify(told)).not.toMatch(/secret/i);
  expect(stored).toContain('"clientId": "ding-app"');
  expect(stored).not.toContain(clientSecret);
});

test("questions come as text, pictures wait for their words, and commands find their way", async () => {
  await startWithBot("pi", ["staff-1"]);
  const question = {
    questions: [{ question: "哪一份？", header: "文件", options: [{ label: "甲" }, { label: "乙" }] }],
  };
  // The form is not shown in the chat. The model goes on to its second script, and the question
  // arrives as ordinary words that the person can reply to.
  host.provider.play({ steps: [{ call: "AskUserQuestion", with: question }] }, { steps: [{ say: "你要甲还是乙？" }] });
  await dingtalk.write({ text: "改一下文件" });
  await answered("你要甲还是乙？");

  // A picture alone starts no run. The command after it, in capitals, is answered without using
  // the picture up: the next text still brings it along, as the attached file in the last question
  // to the model shows.
  await dingtalk.write({ pictures: [PICTURE] });
  await dingtalk.write({ text: "/NOW" });
  host.provider.play({ steps: [{ say: "一个点" }] });
  await dingtalk.write({ text: "图里是什么" });
  await answered("一个点");
  expect(answersIn()).toContain("📎 已收到 1 张图片，请继续发送文字消息以触发处理。");
  expect(await answered("内核")).toMatch(
    onDeskOrCore(/^📊 当前状态:\n.*\n.*\n内核: Pi\n/, /^会话：.+\n状态：(空闲|运行中)\n内核：Pi\n/),
  );
  expect(host.asked().at(-1)).toMatch(/attached_files.*dingtalk-msg[\w-]+-0\.png/);
  for (const file of ["合同.docx", "附件.pdf"]) await dingtalk.write({ file });
  await answered("读不了文件");

  // Eight commands bring eight answers, compared by position below. The unknown one stands last so
  // that waiting for its answer means that the others are there as well. /switch 2 depends on the
  // order /list shows: the new session is 1 and the older one 2.
  for (const text of ["/new 第二个", "/list", "/switch 2", "/model 1", "/model 1 1", "/ws", "/ws 没有", "/x"]) {
    await dingtalk.write({ text });
  }
  await answered("未知命令");
  expect(answersIn().slice(-8)).toEqual([
    expect.stringMatching(
      onDeskOrCore(/^✅ 已创建 Agent 会话: 第二个 \(\w{8}\)$/, /^✅ 已在当前桥接所属 Core 创建会话$/),
    ),
    expect.stringMatching(/^📋 会话列表:\n\n【.+】\n {2}1\. 第二个 \(\w{8}\) ← 当前\n {2}2\. 钉钉-小助手会话/),
    expect.stringMatching(onDeskOrCore(/^✅ 已切换到会话: 钉钉-小助手会话/, /^已切换到：钉钉-小助手会话$/)),
    expect.stringMatching(/^🤖 本机 的可用模型:\n {2}1\. riziro-small( \[riziro-small\])? ← 当前/),
    expect.stringMatching(onDeskOrCore(/^✅ 已切换模型: 本机 \/ riziro-small/, /^已切换到：本机 \/ riziro-small$/)),
    expect.stringContaining(" ← 当前\n"),
    expect.stringMatching(onDeskOrCore(/^未找到工作区 "没有"。可用: 1\. /, /^未找到唯一工作区。/)),
    "未知命令: /x。输入 /help 查看帮助。",
  ]);
});

test.each<AgentRuntime>(["pi", "claude"])(
  "on %s what is written while the agent works is told to it, and while it asks is its answer",
  async (runtime) => {
    await startWithBot(runtime, ["staff-1"]);
    // The first command makes this file and loops until it is gone, so the run stays busy for
    // exactly as long as the test wants.
    const marker = join(host.cwd, "a");
    // gzip replaces a file by one ending in .gz, so the names left in the folder tell which of the
    // commands really ran.
    const pack = (name: string) => ({ steps: [{ call: "Bash", with: { command: `gzip ${name}` } }] });
    for (const name of "bcd") writeFileSync(join(host.cwd, name), "");
    host.provider.play(
      { steps: [{ call: "Bash", with: { command: "touch a; while [ -e a ]; do sleep 0.1; done" } }] },
      pack("b"),
      pack("c"),
      pack("d"),
      { steps: [{ say: "打包好了" }] },
    );
    await dingtalk.write({ text: "打包这几个文件" });
    await until(() => existsSync(marker));
    await dingtalk.write({ text: "一个一个来" });
    await answered("已告诉正在工作的 Agent");
    // The person reins it in at the computer, and goes.
    const [binding] = await host.page.call("bots:list-bindings", "dingtalk");
    // Has to happen before the marker is removed. The loop is still running then, and the gzip
    // commands that follow it are the first to need consent.
    await host.page.call("agent:update-session-permission-mode", binding!.sessionId, "auto");
    rmSync(marker);
    expect(await answered("gzip b")).toMatch(/^⏸️ Agent 需要确认[^]*回复“允许”或“拒绝”[^]*\/stop/);
    // The message written during the loop is already in the question that follows the tool's
    // result, so the agent learns of it within the same run.
    expect(host.asked().at(-1)!.includes("一个一个来")).toBe(true);
    // The full stop is part of the case: the word still counts as consent.
    await dingtalk.write({ text: "允许。" });
    await answered("✅ 已允许");

    // Somebody at the computer was faster.
    await answered("gzip c");
    // This request is answered at the desk, so the chat has nothing left to decide about c. The
    // next thing it is asked is about d.
    const [request] = (await host.page.call("agent:get-pending-requests")).permissions;
    await host.page.call("agent:permission:respond", { ...request!, behavior: "deny", alwaysAllow: false });
    await answered("gzip d");
    // Neither 允许 nor 拒绝: while a request waits, other words refuse it and are passed on to the
    // agent. That gives the two answers expected below, the 👌 first and the 🚫 after it.
    await dingtalk.write({ text: "这个不用了，列出来就行" });
    await answered("打包好了");
    expect(answersIn().slice(-3)).toEqual([
      "👌 已告诉正在工作的 Agent。",
      expect.stringMatching(/^🚫 已拒绝：.*gzip d$/),
      "打包好了",
    ]);
    // b was allowed and packed, c was refused at the desk and d from the chat, and a was removed
    // by the test itself. The word boundary lets b.gz through and keeps out longer names that
    // merely begin with one of these letters.
    expect(readdirSync(host.cwd).filter((name) => /^[a-d]\b/.test(name))).toEqual(["b.gz", "c", "d"]);
  },
);

test.each<AgentRuntime>(["pi", "claude"])(
  "on %s a plan is a message that waits for its answer, and nothing is done before",
  async (runtime) => {
    await startWithBot(runtime, ["staff-1"]);
    const write = { call: "Bash", with: { command: "touch a" } };
    // The third script tries to write while the plan has no answer yet. The check below finds no
    // file, so the attempt came to nothing, and the turn ends by putting the plan as a question.
    host.provider.play(
      { steps: [{ call: "EnterPlanMode", with: {} }] },
      { steps: [{ call: "ExitPlanMode", with: { plan: "先建文件" } }] },
      { steps: [write] },
      { steps: [{ say: "计划：先建文件。可以吗？" }] },
    );
    await dingtalk.write({ text: "先出计划" });
    await answered("可以吗？");
    expect(existsSync(join(host.cwd, "a"))).toBe(false);
    // The very same command as before. After 同意 it goes through, so it was the missing consent
    // that held it back.
    host.provider.play({ steps: [write] }, { steps: [{ say: "建好了" }] });
    await dingtalk.write({ text: "同意" });
    await answered("建好了");
    expect(existsSync(join(host.cwd, "a"))).toBe(true);

    // A session that stays in plan mode is released from there too.
    const [binding] = await host.page.call("bots:list-bindings", "dingtalk");
    // This time the mode is set at the desk, so the chat has not asked for a plan. The plan then
    // arrives as a request for approval, and the run waits inside ExitPlanMode until 同意 lets it go
    // on to touch b.
    await host.page.call("agent:update-session-permission-mode", binding!.sessionId, "plan");
    const hand = { call: "ExitPlanMode", with: { plan: "再建一个" } };
    host.provider.play(
      { steps: [hand] },
      { steps: [{ ...write, with: { command: "touch b" } }] },
      { steps: [{ say: "两个都有了" }] },
    );
    await dingtalk.write({ text: "按计划做" });
    expect(await answered("Agent 计划待审批")).toContain("再建一个");
    await dingtalk.write({ text: "同意" });
    await answered("两个都有了");
    expect(existsSync(join(host.cwd, "b"))).toBe(true);
  },
);

test("an agent learns that its person cannot see a picture there", async () => {
  await startWithBot("pi", ["staff-1"]);
  writeFileSync(join(host.cwd, "图.png"), PICTURE);
  const send = { steps: [{ call: "send_local_image", with: { path: "图.png" } }] };
  host.provider.play(send, { steps: [{ say: "图里是一个点" }] });
  await dingtalk.write({ text: "把图发给我" });
  await answered("图里是一个点");
  // Looks in the last question to the model, which carries the result of the picture tool. The
  // agent is told there, and can describe the picture in words instead.
  expect(host.asked().at(-1)!.includes("对方在钉钉里，那里收不到图片")).toBe(true);
});

test("a line that ends is opened again, and a kill loses and repeats nothing", async () => {
  await startWithBot("pi", ["staff-1"]);
  dingtalk.ping();
  // The line is cut before the message is written, so its answer depends on the bot having opened
  // a new one by itself.
  dingtalk.disconnect();
  host.provider.play({ steps: [{ say: "收到" }] });
  const id = await dingtalk.write({ text: "在吗" });
  await answered("收到");
  await until(() => dingtalk.lineCount() === 1);
  // An answer of which nobody knows whether it has arrived is sent again.
  await until(() => readdirSync(host.layout.botLettersDir).length === 0);

  await host.restart({ isKilled: true });
  await until(() => dingtalk.lineCount() === 1);
  // The same id as before the kill. The message was already dealt with, so it must be recognised
  // by what was kept on disk. The count further down shows that 收到 was sent once and not again.
  await dingtalk.write({ text: "在吗", id });
  host.provider.play({ steps: [{ say: "还在" }] });
  await dingtalk.write({ text: "现在呢" });
  await answered("还在");
  expect(answersIn().filter((text) => text === "收到")).toHaveLength(1);
  expect(await host.page.call("bots:list-bindings", "dingtalk")).toMatchObject([
    { chatId: "cid-1", userId: "staff-1" },
  ]);
  const { id: workspaceId } = await host.page.call("agent:create-workspace", "别处");
  // A chat moved to another workspace loses its session: the id comes back empty, because the old
  // session belongs to the workspace that was left.
  const moved = await host.page.call("bots:update-binding", "dingtalk", { chatId: "cid-1", workspaceId });
  expect(moved).toMatchObject({ botName: "小助手", workspaceId, sessionId: "" });

  // What was accepted and not answered is told, or taken up again.
  host.provider.play({ steps: ["silence"] });
  await dingtalk.write({ text: "写一份长报告" });
  await dingtalk.write({ pictures: [PICTURE], chatId: "cid-2" });
  await answered("已收到 1 张图片", "cid-2");
  // The kill has to find the run under way. Without this wait the host could be gone before the
  // message has reached the model, which would be another case.
  await until(() => host.asked().some((body) => body.includes("长报告")));
  await host.restart({ isKilled: true });
  await answered("中途退出");
  // The first answer in this chat said that the picture had arrived, and the second comes after
  // the restart. The picture itself has survived as well: the text written next takes it along as
  // an attached file.
  await until(() => answersIn("cid-2").length === 2);
  host.provider.play({ steps: [{ say: "一个点" }] });
  await dingtalk.write({ text: "图里是什么", chatId: "cid-2" });
  await answered("一个点", "cid-2");
  expect(host.asked().at(-1)).toContain("attached_files");
});

test("who is taken off the list is out, and does not come back with somebody else", async () => {
  const { id: botId } = await startWithBot("pi", ["staff-1"]);
  await dingtalk.write({ text: "/new" });
  const settings = { id: botId, name: "小助手", enabled: true, account: "ding-app" };
  // Saved without a secret and with an empty list: staff-1 is out from here on, although the chat
  // they opened with /new still exists. Their next command puts them among the refused.
  await host.page.call("bots:save", "dingtalk", { ...settings, allowedUserIds: [] });
  await dingtalk.write({ text: "/now" });
  const status = (await host.page.call("bots:list", "dingtalk")).bots.find((bot) => bot.id === botId)!;
  expect(status.refusedSenders).toMatchObject([{ userId: "staff-1" }]);
  // Letting staff-2 in must extend the list as it is now. The check below finds staff-2 alone, so
  // the earlier entry has not come back with it.
  await host.page.call("bots:allow-sender", "dingtalk", botId, "staff-2");
  // The switch says nothing about anything else.
  await host.page.call("bots:save", "dingtalk", { id: botId, enabled: true });
  const { bots } = await host.page.call("bots:list", "dingtalk");
  expect(bots).toMatchObject([{ name: "小助手", allowedUserIds: ["staff-2"], hasCredentials: true }]);

  expect(await host.page.call("bots:test", "dingtalk", "ding-app", "")).toMatchObject({ success: true });
  // A refused test says why, but its message goes to the page and so must not repeat the secret
  // that was tried.
  const refused = await host.page.call("bots:test", "dingtalk", "ding-app", "wrong-secret-0123");
  expect(refused).toMatchObject({ success: false, message: expect.stringContaining("没有接受") });
  expect(refused.message).not.toContain("wrong-secret-0123");

  const leftOf = () => readdirSync(host.layout.configDir).filter((name) => name.includes(`inbox-${botId}`));
  // Shows first that the bot did leave something under its id. Otherwise the empty list after its
  // removal would prove nothing.
  expect(leftOf()).not.toEqual([]);
  expect(await host.page.call("bots:remove", "dingtalk", botId)).toBe(true);
  expect(leftOf()).toEqual([]);
});

test("three quick messages are one turn, and one that is stopped at once never begins", async () => {
  await startWithBot("pi", ["staff-1"]);
  host.provider.play({ steps: [{ say: "三件都好了" }] });
  for (const text of ["一", "二", "三"]) await dingtalk.write({ text });
  await answered("三件都好了");
  expect(host.asked()).toHaveLength(1);
  // The three texts are joined by blank lines. The body is JSON, where a line break is written as
  // a backslash and an n, hence the doubled backslashes here.
  expect(host.asked()[0]).toContain("一\\n\\n二\\n\\n三");

  await dingtalk.write({ text: "删掉旧的" });
  // Follows at once, before the message has become a run. The counts below show it: the model is
  // asked only twice in the whole test, and the second question does not mention what was stopped.
  await dingtalk.write({ text: "/stop" });
  await answered("已停止 Agent");
  host.provider.play({ steps: [{ say: "没有动" }] });
  await dingtalk.write({ text: "还在吗" });
  await answered("没有动");
  expect(host.asked()).toHaveLength(2);
  expect(host.asked()[1]).not.toContain("删掉旧的");
});

test("a chat goes where its session goes, and where the person sends it", async () => {
  await startWithBot("pi", ["staff-1"]);
  host.provider.play({ steps: [{ say: "第一" }] }, { steps: [{ say: "第二" }] }, { steps: [{ say: "第三" }] });
  await dingtalk.write({ text: "开始" });
  await answered("第一");
  const [binding] = await host.page.call("bots:list-bindings", "dingtalk");
  const other = await host.page.call("agent:create-workspace", "别处");
  // The turn lets go of its session a moment after its answer.
  const move = { sessionId: binding!.sessionId, targetWorkspaceId: other.id };
  // A refused move is turned into undefined, which makes until try again. An error that never goes
  // away would therefore show up as a wait that fails, without its own message.
  await until(() => host.page.call("agent:move-session-to-workspace", move).catch(() => undefined));
  await dingtalk.write({ text: "继续" });
  await answered("第二");
  // At the desk the line before the answer announces the run and names the workspace, so it shows
  // that the chat has followed its session. On a Core there is no such line.
  if (!process.env.ON_CORE) expect(answersIn().at(-2)).toContain("别处 → ");

  const switched = onDeskOrCore("已切换到工作区: ", "已切换工作区：");
  await dingtalk.write({ text: `/ws ${host.workspace.name}` });
  await answered(`${switched}${host.workspace.name}`);
  await dingtalk.write({ text: "回来" });
  await answered("第三");
  const [moved] = await host.page.call("bots:list-bindings", "dingtalk");
  expect(moved).toMatchObject({ workspaceId: host.workspace.id });
  // The first session was moved to 别处 and stays there. Coming back to the old workspace therefore
  // begins another session.
  expect(moved!.sessionId).not.toBe(binding!.sessionId);

  // Chats do not need the bot's own workspace to be there for ever.
  await dingtalk.write({ text: "/ws 别处" });
  await answered(`${switched}别处`);
  await host.page.call("agent:delete-workspace", other.id);
  host.provider.play({ steps: [{ say: "第四" }] });
  await dingtalk.write({ text: "再来" });
  // The chat's workspace has just been deleted. At the desk the next message is answered all the
  // same, on a Core the chat is told that no session can be created.
  await answered(onDeskOrCore("第四", "无法创建 Agent 会话"));
});

test("while a Core has the data, a chat stops and changes nothing that was asked at the desk", async () => {
  const { ON_CORE } = process.env;
  // Set before the host starts, so that this test runs on a Core whatever the surroundings say.
  // The earlier value, which may be undefined, is put back when the test is over.
  vi.stubEnv("ON_CORE", "1");
  onTestFinished(() => void vi.stubEnv("ON_CORE", ON_CORE));
  await startWithBot("pi", ["staff-1"]);
  host.provider.play({ steps: [{ say: "在" }] }, { steps: ["silence"] });
  await dingtalk.write({ text: "在吗" });
  await answered("在");
  const [binding] = await host.page.call("bots:list-bindings", "dingtalk");
  const { sessionId } = binding!;
  // The answer can reach the chat before its run is over. Waiting for the run_idle of this session
  // makes sure that what is sent from the desk begins a run of its own.
  const isIdle = ([{ sessionId: id, payload }]: readonly [AgentStreamEnvelope]) =>
    id === sessionId && payload.kind === "riziro_event" && payload.event.type === "run_idle";
  await until(() => host.page.received("agent:stream:event").some(isIdle));
  const { channelId } = host;
  await host.page.call("agent:send-message", { sessionId, channelId, modelId: MODEL, userMessage: "在电脑上写的" });
  // The second script stays silent, so the run begun at the desk is still open while the three
  // commands arrive.
  await until(() => host.asked().length === 2);
  for (const text of ["/stop", "/now", "/model 1 1"]) await dingtalk.write({ text });
  await answered("当前运行还未结束");
  // The chat may see that the session is busy, but the run is not its own: it cannot stop it, and
  // it cannot change the model under it.
  expect(answersIn().slice(-3)).toEqual([
    "没有可确认属于此桥接的运行，或运行已结束。",
    expect.stringContaining("状态：运行中"),
    "当前运行还未结束；请等候后再切换模型。",
  ]);
  // Ends the run from the desk. The result also proves that /stop from the chat had left it
  // running.
  expect(await host.page.call("agent:stop", sessionId)).toBe("stopped");
});

test("an answer waits for the network, and lines that are dropped are opened more and more slowly", async () => {
  await startWithBot("pi", ["staff-1"]);
  // Three attempts at delivery fail, and the answer still arrives, so a failed one is kept and
  // tried again.
  dingtalk.failAnswers(3);
  host.provider.play({ steps: [{ say: "写好了" }] });
  await dingtalk.write({ text: "写周报" });
  await answered("写好了");

  // The run has lasted longer than the address that came with its message.
  dingtalk.setAddressHolds(-1);
  host.provider.play({ steps: [{ say: "晚了一点" }] });
  await dingtalk.write({ text: "慢慢来" });
  await answered("晚了一点");

  dingtalk.setDropping(true);
  dingtalk.disconnect();
  const before = dingtalk.openings();
  await new Promise((resolve) => setTimeout(resolve, 4000));
  // At most three attempts in four seconds. Trying again at once, or at short even intervals,
  // would go beyond that.
  expect(dingtalk.openings() - before).toBeLessThan(4);
  dingtalk.setDropping(false);
  await until(() => dingtalk.lineCount() === 1);
});

test("what child sessions bring back is told in the chat that has asked for it", async () => {
  const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
  const items = [{ task: "查资料", title: "查资料", presetReference }];
  const questions = [{ question: "要哪一份？", header: "文件", options: [{ label: "甲" }, { label: "乙" }] }];
  // The order of the checks tells the turns apart: first the child by its opening words, then the
  // summary turn, and what remains is the parent's first turn. There, no result means delegate,
  // and a result means that the children are on their way. The child's 500 ms give the parent time
  // to say 已分派 first.
  await startWithBot("pi", ["staff-1"], ({ text, results }) => {
    if (text.includes("你是 Riziro 协作 Agent")) return { steps: [{ waitMs: 500 }, { say: "查到了" }] };
    if (text.includes("所有协作子会话均已结束")) {
      // Nobody in the chat could see this form.
      if (results.length === 0) return { steps: [{ call: "AskUserQuestion", with: { questions } }] };
      return { steps: [{ say: "汇总如下" }] };
    }
    if (results.length > 0) return { steps: [{ say: "已分派" }] };
    return { steps: [{ call: "mcp__collaboration__delegate_agents", with: { items } }] };
  });
  await dingtalk.write({ text: "分头调研" });
  await answered("已分派");
  await answered("汇总如下");
});

test("who is shut out hears nothing more of an automation that reports to them, and everything again once they are back", async () => {
  const { id: botId } = await startWithBot("pi", ["staff-1", "staff-2"]);
  const { page, provider } = host;
  // /new gives this chat its one answer before anybody is shut out. The check for exactly one
  // answer further down counts it.
  const clerk = { from: "staff-2", chatId: "cid-2" };
  await dingtalk.write({ ...clerk, text: "/new" });
  await answered(onDeskOrCore("已创建", "创建会话"), "cid-2");
  const { id } = await page.call("automation:create", {
    name: "报库存",
    prompt: "报库存",
    scheduleType: "daily",
    timeOfDay: "09:00",
    enabled: true,
    channelId: host.channelId,
    workspaceId: host.workspace.id,
    notificationTargets: [{ type: "dingtalk", enabled: true, trigger: "always", botId, chatId: "cid-2" }],
  } as never);
  // Replaces the whole list, so whoever is not named is out. It returns when the bot is connected,
  // so that what follows does not meet a bot that is still starting.
  async function allow(...allowedUserIds: string[]): Promise<void> {
    await page.call("bots:save", "dingtalk", { id: botId, allowedUserIds });
    await until(async () => (await page.call("bots:list", "dingtalk")).bots[0]!.status === "connected");
  }
  const runs = async () => (await page.call("automation:list"))[0]!.runHistory.length;
  // Makes the last input at the computer 61 seconds old, as if nobody were sitting there. The
  // value is fixed, so it only grows older during the test.
  vi.spyOn(host.desktop.windows.all()[0]!, "lastInputAt", "get").mockReturnValue(Date.now() - 61_000);

  await allow("staff-1");
  const questions = [{ question: "工资也算吗？", header: "工资", options: [{ label: "算" }, { label: "不算" }] }];
  provider.play({ steps: [{ call: "AskUserQuestion", with: { questions } }] });
  // Not awaited, because this run stops at its question and nobody answers. It ends when all
  // sessions are stopped below.
  void page.call("automation:run-now", id);
  await until(() => host.asked().length === 1);
  // Gives the question a second in which it could wrongly turn up in the chat. That it did not is
  // checked together with the second run.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const working = (await page.call("agent:list-sessions")).map((session) => page.call("agent:stop", session.id));
  await Promise.all(working);
  await until(async () => (await runs()) === 1);
  // Nobody knows the chat any more, and still it is theirs.
  await page.call("bots:remove-binding", "dingtalk", "cid-2", botId);
  provider.play({ steps: [{ say: "42 件" }] });
  await page.call("automation:run-now", id);
  await until(async () => (await runs()) === 2);
  await new Promise((resolve) => setTimeout(resolve, 500));
  // Just the answer to /new: neither the question of the first run nor the 42 件 of the second has
  // been told to somebody who is shut out.
  expect(answersIn("cid-2")).toHaveLength(1);

  await allow("staff-1", "staff-2");
  provider.play({ steps: [{ say: "43 件" }] });
  // The binding is gone, but the automation's target names the bot and the chat itself, so its
  // report finds the way as soon as staff-2 is allowed again.
  await page.call("automation:run-now", id);
  await answered("43 件", "cid-2");
  await dingtalk.write({ ...clerk, text: "/help" });
  await answered("Riziro 命令", "cid-2");
});
