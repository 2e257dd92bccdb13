/**
 * The owner of a shop is away for two days. Goals, automations and reminders go on, the computer is restarted, and a clerk
 * uses the same bot. In the end each chat is read as the one who must not have got what belongs to the other.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ScriptStep } from "../../../tools/model-provider";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startFeishuService, type FeishuService } from "../../../tools/feishu-service";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { startWeChatService } from "../../../tools/wechat-service";
import { until, type AgentHost } from "./test-agent-host";
import { startBotHost } from "./test-bots";
import { provideHome } from "./test-home";

provideHome();

const appSecret = "feishu-secret-0123456789";
/**
 * Both write to the same bot, each from a chat of their own, so a mix-up shows as a text in the
 * wrong chatId.
 */
const boss = { from: "ou_boss", chatId: "oc_boss" };
const clerk = { from: "ou_clerk", chatId: "oc_clerk" };
let feishu: FeishuService;
let host: AgentHost;

beforeEach(async () => {
  feishu = await startFeishuService({ appId: "cli_app", appSecret });
});
afterEach(async () => {
  // The clock is put right before host and service close. A test that never called sleepUntil has
  // no mock to restore, hence the "?.".
  vi.mocked(Date.now).mockRestore?.();
  await host.end();
  await feishu.close();
});

const answersIn = (chatId: string) => feishu.answersIn(chatId);
/**
 * This looks through everything the chat has ever received, so a text that came earlier ends the
 * wait at once. Each wait therefore needs words not used there before.
 */
const answered = (text: string, chatId: string) => until(() => answersIn(chatId).find((one) => one.includes(text)));
/**
 * These scripts carry no "when" and so are not bound to a chat. Play them just before the question
 * they are meant for, once earlier turns are through.
 */
const play = (...turns: ScriptStep[][]) => host.provider.play(...turns.map((steps) => ({ steps })));
/** Nobody has touched the computer for a while, whichever window is open. */
const leaveDesk = () =>
  vi.spyOn(host.desktop.windows.all()[0]!, "lastInputAt", "get").mockReturnValue(Date.now() - 61_000);

/** The machine sleeps until then. */
function sleepUntil(time: number): void {
  // After an earlier leap this picks up the shifted clock, so that leaps add up. It has to be read
  // before the mock is taken off two lines down.
  const now = vi.isMockFunction(Date.now) ? vi.mocked(Date.now).getMockImplementation()! : Date.now;
  const ahead = time - now();
  // Without this, "real" below would be the old mock, and its shift would be counted twice.
  vi.mocked(Date.now).mockRestore?.();
  const real = Date.now;
  // The old shift plus the new leap: with the clock 10 hours ahead and a target 14 minutes further
  // on, it becomes 10 hours and 14 minutes. Time goes on running from there.
  const shift = now() - real() + ahead;
  vi.spyOn(Date, "now").mockImplementation(() => real() + shift);
  // Only Date.now is moved; timers and a plain new Date() keep real time. This event is how the
  // host learns that the machine was asleep.
  host.desktop.presence.happens("resumed");
}

test("whoever is away hears everything of theirs, once, and a colleague on the same bot hears none of it", async () => {
  // The address has to be in the environment before the host starts.
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { feishu: feishu.url } }));
  host = await startBotHost("pi");
  const { page, sessionId } = host;
  await page.call("bots:save", "feishu", {
    name: "小助手",
    enabled: true,
    account: "cli_app",
    secret: appSecret,
    defaultWorkspaceId: host.workspace.id,
    allowedUserIds: ["ou_boss", "ou_clerk"],
  });
  // Nobody may write before the bot holds its line to the service.
  await until(() => feishu.lineCount() === 1);
  await page.call("settings:update", { feishuSessionMirror: { mode: "stream" } });

  // In the evening both order something for the next day. The clerk writes last.
  const tomorrow = new Date(new Date().setHours(24, 0, 0, 0));
  // Copies the date, since setHours changes the object it is called on; the result is a number of
  // milliseconds.
  const at = (hour: number, minute = 0) => new Date(tomorrow).setHours(hour, minute);
  // Gives local time as text, though toISOString writes UTC. At UTC+8 the offset is -480 minutes,
  // so 09:15 local, which is 01:15 UTC, is moved on by 8 hours and printed as "09:15". The slice
  // cuts off seconds and zone.
  const written = (time: number) =>
    `${new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 16).replace("T", " ")}`;
  const remind = (title: string, time: number) => ({
    call: "mcp__planning__create_todo",
    with: { title, dueAt: written(time) },
  });
  const daily = { name: "报库存", prompt: "报库存", scheduleType: "daily", timeOfDay: "09:00" };
  play(
    [{ call: "mcp__automation__create_automation", with: daily }],
    [remind("见房东", at(9, 15))],
    [{ say: "记下了" }],
  );
  await feishu.write({ ...boss, text: "每天九点报库存，九点一刻提醒我见房东" });
  await answered("记下了", "oc_boss");
  // The model must have been told both things, in this order: that results go to this chat, and
  // that reminders do. "[^]*" also spans line breaks.
  expect(host.asked().at(-1)).toMatch(/结果会自动发到用户提出要求的这个飞书聊天[^]*在用户提出要求的这个飞书聊天里提醒/);
  play([remind("盘点", at(10))], [{ say: "十点提醒你" }]);
  // From here on the clerk's chat is the bot's latest. Anything sent to the latest chat, and not
  // to the one that ordered it, would turn up with the clerk and fail the exact list at the end.
  await feishu.write({ ...clerk, text: "明天十点提醒我盘点" });
  await answered("十点提醒你", "oc_clerk");

  // What the owner does at the computer has a group with them alone, also a goal that asks something at night.
  play([{ say: "王芳工资 8000" }]);
  await host.turn("算工资");
  // Each entry of the map is an id with its group; only the id is taken.
  const [groupId] = await until(() => [...feishu.groups][0]!);
  await answered("王芳工资 8000", groupId);
  await page.call("agent:update-session-permission-mode", sessionId, "auto");
  // The moment of last input is fixed when this is called, so the later leaps of the clock only
  // make the desk look longer empty.
  leaveDesk();
  writeFileSync(join(host.cwd, "账本"), "");
  const complete = { status: "complete", summary: "账本压缩好了", evidence: ["账本.gz"] };
  play(
    [{ call: "Bash", with: { command: "gzip 账本" } }],
    [{ call: "mcp__goal__update_goal", with: complete }],
    [{ say: "好了" }],
  );
  await page.call("agent:goal-start", sessionId, "整理账本");
  // The command needs a yes, and with nobody at the desk the question comes to the owner's group.
  // The goal goes on only after the answer there.
  await answered("⏸️ Agent 需要确认", groupId);
  await feishu.write({ from: "ou_boss", chatId: groupId, text: "允许" });
  await answered("Goal 已完成：整理账本", groupId);

  // The next morning nobody sits at the computer.
  play([{ say: "库存 42 件" }]);
  // A minute past the automation's nine o'clock. Each leap is followed by a wait, so every due
  // item is seen on its own before the clock moves again.
  sleepUntil(at(9, 1));
  await answered("库存 42 件", "oc_boss");
  sleepUntil(at(9, 15));
  await answered("⏰ 提醒：见房东", "oc_boss");
  sleepUntil(at(10));
  await answered("⏰ 提醒：盘点", "oc_clerk");

  // The automation's daily question is answered with a stop. That is no failure, however often.
  const automation = async () => (await host.page.call("automation:list"))[0]!;
  const questions = [{ question: "算退货吗？", header: "退货", options: [{ label: "算" }, { label: "不算" }] }];
  play([{ call: "AskUserQuestion", with: { questions } }]);
  await page.call("automation:run-now", (await automation()).id);
  await answered("算退货吗？", "oc_boss");
  await feishu.write({ ...boss, text: "/stop" });
  await answered("已停止 Agent", "oc_boss");
  // The morning's run is the first and this one the second; the newest stands at the front, so
  // index 0 below is the stopped one.
  await until(async () => (await automation()).runHistory.length === 2);
  expect((await automation()).runHistory[0]).toMatchObject({ status: "stopped" });
  expect((await automation()).consecutiveFailures ?? 0).toBe(0);

  // The platform takes no answer, and then the computer is restarted in the middle of a goal.
  play([{ say: "登记了 12 箱橙子" }]);
  // New messages, replies, new cards and changes to cards: with all four lost, the answer has no
  // way out until the count is set back to 0 below.
  const outages = ["POST im/messages", "POST im/messages/:id/reply", "POST cardkit/cards", "PUT cardkit/cards/:id"];
  for (const request of outages) feishu.lose(request, Infinity);
  await feishu.write({ ...boss, text: "登记 12 箱橙子" });
  await until(() => host.asked().at(-1)!.includes("登记 12 箱橙子"));
  const pending = async () => (await host.page.call("agent:list-sessions")).some(({ id }) => id !== sessionId);
  await until(pending);
  // No event is awaited for a delivery that fails, so the attempts simply get three seconds.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  // The model stays silent, so the goal is still in the middle of its request when the restart
  // comes.
  play(["silence"]);
  const known = host.asked().length;
  await page.call("agent:goal-start", sessionId, "写新菜单");
  await until(() => host.asked().length > known);
  await host.restart();
  // The spy sits on one window object and has to be set again for the host's window after the
  // restart.
  leaveDesk();
  for (const request of outages) feishu.lose(request, 0);
  // The platform takes messages again only after the restart, so this answer must have been kept
  // across it. The count of exactly one below shows that it was not sent twice.
  await answered("登记了 12 箱橙子", "oc_boss");
  await answered("当时没能发出", "oc_boss");
  await answered("Goal 已暂停：写新菜单", groupId);
  const menu = { status: "complete", summary: "菜单写好了", evidence: ["菜单.md"] };
  play([{ say: "接着写" }], [{ call: "mcp__goal__update_goal", with: menu }], [{ say: "好了" }]);
  // After a restart the goal waits as paused, and the owner's word in the group takes it up again.
  await feishu.write({ from: "ou_boss", chatId: groupId, text: "继续" });
  await answered("Goal 已完成：写新菜单", groupId);

  // Taken once, after the last goal has ended, so all counts below speak of the same moment.
  const heard = new Map(["oc_boss", "oc_clerk", ...feishu.groups.keys()].map((chatId) => [chatId, answersIn(chatId)]));
  const count = (chatId: string, text: string) => heard.get(chatId)!.filter((one) => one.includes(text)).length;
  // The whole list is compared, so any further text in the clerk's chat fails, whatever it says.
  expect(heard.get("oc_clerk")).toEqual([expect.stringContaining("十点提醒你"), "⏰ 提醒：盘点"]);
  expect([...feishu.groups.values()].map(({ people }) => Object.keys(people))).toEqual(
    [...feishu.groups].map(() => ["ou_boss"]),
  );
  for (const text of ["库存 42 件", "见房东", "登记了 12 箱橙子"]) expect(count("oc_boss", text), text).toBe(1);
  // What began at the computer belongs to the group alone and must not show up even in the owner's
  // own chat with the bot.
  for (const text of ["整理账本", "王芳工资"]) expect(count("oc_boss", text), text).toBe(0);
  expect(count(groupId, "Goal 已暂停：写新菜单")).toBe(1);
  const { result } = await host.page.call("automation:maintenance", { operation: "feishu_destinations" });
  expect(result).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ chatId: "oc_boss", userName: "ou_boss 的名字", botName: "小助手" }),
      expect.objectContaining({ chatId: "oc_clerk", userName: "ou_clerk 的名字" }),
    ]),
  );
});

test("an automation that was ordered in WeChat reports there after a restart, and waits where it is not let through", async () => {
  const wechat = await startWeChatService();
  onTestFinished(() => wechat.close());
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { wechat: wechat.url } }));
  host = await startBotHost("pi");
  // Not awaited yet: the login can end only after the code is shown and confirmed, which happens
  // below.
  const login = host.page.call("bots:start-scan", "wechat");
  const shown = () => host.page.call("bots:list", "wechat");
  await until(async () => (await shown()).scan?.code);
  wechat.setCode("confirmed");
  await login;
  const isConnected = () => until(async () => (await shown()).bots[0]?.status === "connected");
  await isConnected();
  const task = { name: "报库存", prompt: "报库存", scheduleType: "daily", timeOfDay: "09:00" };
  play([{ call: "mcp__automation__create_automation", with: task }], [{ say: "记下了" }]);
  wechat.write({ text: "每天九点报库存" });
  const said = () => wechat.answersIn("wx-owner");
  await until(() => said().includes("记下了"));
  await host.restart();
  await isConnected();
  // The id is read after the restart, so the automation must have outlived it.
  const [{ id } = { id: "" }] = await host.page.call("automation:list");
  play([{ say: "42 件" }]);
  await host.page.call("automation:run-now", id);
  await until(() => said().includes("✅ 定时任务已完成：报库存\n\n42 件"));

  // From here the service lets nothing through to the owner until they write again.
  wechat.forgetContexts();
  play([{ say: "41 件" }]);
  await host.page.call("automation:run-now", id);
  await until(async () => (await host.page.call("automation:list"))[0]!.runHistory.length === 2);
  // That something does not arrive cannot be waited for, so it gets half a second to arrive
  // wrongly.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(said().join()).not.toContain("41 件");
  // Any word from the owner opens the way; the held result follows although they asked for
  // something else.
  wechat.write({ text: "/help" });
  await until(() => said().some((text) => text.includes("41 件")));

  // What it asks waits there for a word too.
  wechat.forgetContexts();
  leaveDesk();
  const questions = [{ question: "算退货吗？", header: "退货", options: [{ label: "算" }, { label: "不算" }] }];
  play([{ call: "AskUserQuestion", with: { questions } }], [{ say: "40 件" }]);
  await host.page.call("automation:run-now", id);
  // The question must be pending in the host before the owner writes, or their word would come too
  // early to release it.
  await until(async () => (await host.page.call("agent:get-pending-requests")).askUsers.length);
  await new Promise((resolve) => setTimeout(resolve, 500));
  wechat.write({ text: "/help" });
  await until(() => said().some((text) => text.includes("算退货吗？")));
  // An option's label, written as plain text, counts as the answer.
  wechat.write({ text: "不算" });
  await until(() => said().includes("✅ 已回答"));
});
