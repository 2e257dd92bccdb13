/** What a person asks of an agent on another machine is shown in Feishu, and goes on from there: on that machine. */
import { randomUUID } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { join, sep } from "node:path";
import { coreScopeKey } from "@riziro/shared/core-target";
import { messageCatalog, type AnswerOf, type ArgumentsOf, type RequestName } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startCore, type Core } from "../../../tools/core";
import { startFeishuService, type FeishuService } from "../../../tools/feishu-service";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { buildShadowThread } from "../../../tools/testing/shadow-thread";
import { KEY, MODEL, until, type AgentHost } from "./test-agent-host";
import { PICTURE, startBotHost } from "./test-bots";
import { provideHome } from "./test-home";

const home = provideHome();

let feishu: FeishuService;
let host: AgentHost;
let core: Core;

beforeEach(async () => {
  // The order counts. The address of the service is known once it runs, and it must be in the
  // environment before the host starts and looks for it.
  feishu = await startFeishuService({ appId: "cli_app", appSecret: "feishu-secret-0123456789" });
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { feishu: feishu.url } }));
  host = await startBotHost("pi", { hasKeychain: true });
  const shadowThreadProgram = await buildShadowThread(home);
  // The id of this Core contains a colon itself. Session ids seen through the window are therefore
  // split at their last colon to get the id used on that machine.
  core = await startCore({
    root: mkdtempSync(join(home, "core-")),
    token: "t0ken",
    coreId: "studio:1",
    shadowThreadProgram,
  });
});
afterEach(async () => {
  // The host is connected to both of the others, so it ends first.
  await host.end();
  await core.close();
  await feishu.close();
});

/** As the bridge of a page sends it: for the Core that the window works with now. */
async function ask<Name extends RequestName>(name: Name, ...args: ArgumentsOf<Name>): Promise<AnswerOf<Name>> {
  // Target and generation are read anew for each request. After a switch the next call goes to the
  // machine chosen last, and does not carry an outdated generation.
  const { currentId: targetId, generation } = await host.page.call("core-target:list");
  // Requests that a Core answers get the scope as an additional last argument. Others, such as
  // those that manage the list of Cores, go out unchanged.
  const scope = messageCatalog[name].core ? [{ [coreScopeKey]: { targetId, generation } }] : [];
  return host.page.call(name, ...([...args, ...scope] as never));
}
/** A turn lets go of its session a moment after its answer. */
const untilTaken = (send: () => Promise<unknown>) =>
  until(async () =>
    send().then(
      () => true,
      () => false,
    ),
  );
const answersIn = (chatId: string) => feishu.answersIn(chatId);
/**
 * Searches the answers from the beginning of the chat. A text that has appeared before is found at
 * once, so each step has to wait for words that are new to the chat.
 */
const answered = (text: string, chatId: string) => until(() => answersIn(chatId).find((one) => one.includes(text)));

test("a session of another machine has a group, which hears what its agent asks and goes on with it there", async () => {
  await host.page.call("bots:save", "feishu", {
    name: "小助手",
    enabled: true,
    account: "cli_app",
    secret: "feishu-secret-0123456789",
    allowedUserIds: ["ou_1"],
  });
  // Messages from the chat need the bot's connection, so the test waits until the service counts
  // one line.
  await until(() => feishu.lineCount() === 1);
  await host.page.call("settings:update", { feishuSessionMirror: { mode: "stream" } });
  // Created directly at the Core, whose own channels its sessions use. It points to the same
  // scripted provider as the host, so one queue of answers serves both machines.
  const channel = await core.page.call("channel:create", {
    name: "那边",
    provider: "anthropic-compatible",
    baseUrl: host.provider.url,
    apiKey: KEY,
    enabled: true,
    models: [{ id: MODEL, name: MODEL, enabled: true }],
  });
  const { id } = await ask("core-target:add", { name: "工作室", baseUrl: core.url, token: "t0ken" });
  await ask("core-target:select", id);
  const [workspace] = await ask("agent:list-workspaces");
  const session = await ask("agent:create-session", "远方", channel.id, workspace!.id, MODEL);
  /** With an id, as pages send it: whoever does not hear the answer can send it again. */
  const say = (userMessage: string, sessionId = session.id) => ({
    sessionId,
    userMessage,
    channelId: channel.id,
    modelId: MODEL,
    uuid: randomUUID(),
  });

  host.provider.play({ steps: [{ say: "改好了" }] });
  await ask("agent:send-message", say("改一下"));
  // The group is made by the first message, without the person asking for it. From here on the
  // whole test takes place in this one chat.
  const [chatId, group] = await until(() => [...feishu.groups][0]!);
  await answered("改好了", chatId);
  expect(answersIn(chatId)).toEqual([expect.stringContaining(`${group.name} · Agent 已完成`)]);
  // The name ends with the first four characters of the session's own id, so groups with equal
  // titles can still be told apart.
  expect(group.name).toContain(` · ${session.id.split(":").at(-1)!.slice(0, 4)}`);

  // Who works at that machine is no affair of this one's.
  host.provider.play({ steps: [{ say: "那边自己的事" }] });
  // Started at the Core itself and not through this window. It runs to its end here, so that the
  // later check for a single group would notice one made for it.
  const own = await core.page.call("agent:create-session", "自己的", channel.id, workspace!.id, MODEL);
  await core.page.call("agent:send-message", say("做你的", own.id));
  await until(async () => (await core.page.call("agent:get-session-meta", own.id))?.completedButUnconfirmed);

  vi.spyOn(host.desktop.windows.all()[0]!, "isFocused", "get").mockReturnValue(false);
  // In this mode the command below has to be confirmed, which leaves the turn waiting while the
  // chat asks for its state and stops it.
  await ask("agent:update-session-permission-mode", session.id, "auto");
  host.provider.play({ steps: [{ call: "Bash", with: { command: "gzip a" } }] });
  // Built once, outside the retry: repeated attempts carry the same uuid and so count as one
  // message.
  const create = say("建一个文件");
  await untilTaken(() => ask("agent:send-message", create));
  await answered("⏸️ Agent 需要确认", chatId);
  await feishu.write({ chatId, text: "/now" });
  expect(await answered("状态：", chatId)).toMatch(
    /会话：.+\n状态：运行中\n内核：Pi\n工作区：.+\n模型：那边 \/ riziro-small/,
  );
  await feishu.write({ chatId, text: "/stop" });
  // Two separate answers: one to the command and one for the end of the turn it caused.
  await answered("✅ 已停止 Agent", chatId);
  await answered("Agent 已中断", chatId);
  await ask("agent:update-session-permission-mode", session.id, "bypassPermissions");

  // The person has turned their window to this machine again, and adds something from the phone to what goes on there.
  await ask("core-target:select", "local");
  // The path becomes part of a shell command, where backslashes from Windows would be taken as
  // escapes.
  const marker = join(home, "marker").replaceAll(sep, "/");
  // Here the file works the other way round: the command creates it and loops while it exists. Its
  // presence shows that the turn is inside the tool, and removing it lets the turn go on.
  const waits = { call: "Bash", with: { command: `touch ${marker}; while [ -e ${marker} ]; do sleep 0.1; done` } };
  host.provider.play({ steps: [waits] }, { steps: [{ say: "做完也测过了" }] });
  // Calls made directly at the Core use its own id, without the part in front that the window
  // adds.
  const ownId = session.id.split(":").at(-1)!;
  const there = say("在那边做", ownId);
  await untilTaken(() => core.page.call("agent:send-message", there));
  await until(() => existsSync(marker));
  await feishu.write({ chatId, text: "再测一下" });
  await answered("已告诉正在工作的 Agent", chatId);
  rmSync(marker);
  await answered("做完也测过了", chatId);
  // Read at the Core: what was written on the phone must have entered the conversation there, even
  // though the window now shows this machine.
  const said = JSON.stringify((await core.page.call("agent:get-sdk-messages", ownId, { tail: 50 })).messages);
  expect(said).toContain("再测一下");
  expect([...feishu.groups.keys()]).toEqual([chatId]);

  // Sent one after the other, since their answers are compared in order. The last command leads
  // back from the new session to "远方", so that the chat goes on with it.
  for (const text of ["/list", "/model 那边 1", "/new", "/switch 1"]) await feishu.write({ chatId, text });
  await answered("已切换到：远方", chatId);
  expect(answersIn(chatId).slice(-4)).toEqual([
    expect.stringContaining("自己的"),
    `已切换到：那边 / ${MODEL}`,
    "✅ 已在当前桥接所属 Core 创建会话",
    expect.stringContaining("已切换到："),
  ]);
  // This machine still has its one session, so "/new" created its session at the Core.
  expect(await host.page.call("agent:list-sessions")).toHaveLength(1);

  // The person takes that machine off this one while its agent works for the chat.
  host.provider.play({ steps: [waits] });
  await feishu.write({ chatId, text: "慢慢做", pictures: [PICTURE] });
  await until(() => existsSync(marker));
  // The path is cut out of the request as JSON text, where a line break is written as a backslash
  // and an n. Without a match the path stays empty and reading it fails.
  const [, picture = ""] = /- feishu-.+?: (.+?)\\n/.exec(host.asked().at(-1)!) ?? [];
  expect(readFileSync(picture)).toEqual(Buffer.from(PICTURE));
  // The command is still looping on the Core at this moment. The chat must hear of an error and
  // not wait for an answer that can no longer reach it.
  await ask("core-target:remove", id);
  await answered("Agent 出错", chatId);
  // Lets the command finish that still runs on the removed machine, before the Core is closed.
  rmSync(marker);

  // The chat is not lost with it: it goes on here.
  await feishu.write({ chatId, text: "还在吗" });
  // The chat still points to the session of the removed machine, so the first message gets an
  // explanation. A session on this computer begins when the person asks for one with "/new".
  await answered("已经从 Riziro 中移除", chatId);
  await feishu.write({ chatId, text: "/new 搬回来" });
  await answered("已在这台电脑上创建会话: 搬回来", chatId);
  host.provider.play({ steps: [{ say: "在这台电脑上了" }] });
  await feishu.write({ chatId, text: "你在哪里" });
  await answered("在这台电脑上了", chatId);
});
