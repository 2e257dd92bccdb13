/** The person scans a code, and drives the agents of their desktop from their phone: on both runtimes, over a real line. */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PermissionRequest } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { afterEach, expect, test, vi } from "vitest";
import { atHome, connect, fromElsewhere, pair, type Phone } from "../../../tools/phone";
import { scan } from "../../../tools/phone/scan";
import { askedCommand } from "../../../tools/testing/asked-command";
import { freePort } from "../../../tools/testing/loopback-server";
import { MODEL, portsAtWork, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Pairs a phone client with a running host by the code that the desktop shows, then sends commands
// over a real connection while `page` acts as the desktop's window. `turnOn` must come first,
// since it starts the host and opens the port, and `showCode` and `pair` give the pairing with
// which `connect` works. Model answers are queued on the host's provider before the message that
// needs them. Many steps are done twice or after a broken line, because a phone that lost its
// connection cannot know whether its last command arrived. The mock keeps the runs module's real
// behaviour.
vi.mock("../agents/runs", { spy: true });

provideHome({ RIZIRO_REMOTE_HOST: "127.0.0.1" });

let host: AgentHost;
let phone: Phone | undefined;
// The phone may be missing when a test fails before it connects. It leaves before the host that it
// talks to ends.
afterEach(async () => {
  phone?.leave();
  await host.end();
});

/**
 * The free port is set before the switch is turned on, so the server does not open on a port that
 * something else may hold.
 */
async function turnOn(runtime: AgentRuntime = "pi"): Promise<void> {
  host = await startAgentHost(runtime);
  await host.page.call("settings:set-kelvo-mode-port", await freePort());
  expect(await host.page.call("settings:set-kelvo-mode-enabled", true)).toMatchObject({ enabled: true, running: true });
}
/**
 * The code is read back from the picture that the person would scan, so the picture is tested
 * along with its content.
 */
const showCode = async () => scan((await host.page.call("remote:pairing-qr")).dataUrl);

const requestsOn = (from: Phone) =>
  from.command<{
    permissions: (PermissionRequest & { choices: { label: string }[] })[];
    questions: { requestId: string }[];
    plans: object[];
    goals: { id: string }[];
  }>("list_requests");

test.each<AgentRuntime>(["pi", "claude"])("a phone follows and drives a run on %s", async (runtime) => {
  await turnOn(runtime);
  const code = await showCode();
  const pairing = await pair(code, atHome(code), "小米");
  // A code pairs one phone. Using it again fails, even though it was just accepted.
  await expect(pair(code)).rejects.toThrow("4001 authentication failed");
  const [{ name, id } = { name: "", id: "" }] = await host.page.call("remote:bindings");
  expect(name).toBe("小米");

  phone = await connect(pairing, atHome(code));
  const { sessionId } = host;
  const { sessions } = await phone.command<{ sessions: { id: string }[] }>("list_sessions");
  expect(sessions.map((session) => session.id)).toContain(sessionId);

  await phone.command("set_permission_mode", { sessionId, mode: "auto" });
  const touch = { steps: [{ call: "Bash", with: { command: askedCommand("a") } }] };
  host.provider.play(touch, { steps: ["silence"] });
  // The same message goes out before and after the broken line. Its `messageId` becomes the `uuid`
  // in the log, and the count near the end must be one.
  const message = { sessionId, text: "建一个文件", messageId: "m1" };
  await phone.command("send_message", message);
  await phone.breakLine();
  await phone.command("send_message", message);

  const request = await until(async () => (await requestsOn(phone!)).permissions[0]);
  expect(request.choices.map(({ label }) => label)).toEqual(["拒绝", "本次会话总是允许", "允许"]);
  const answer = { request, behavior: "allow", alwaysAllow: false };
  // Repeating the same answer is accepted quietly, as a phone may do after a break. A different
  // answer to the settled request is an error.
  await phone.command("answer_permission", answer);
  await phone.command("answer_permission", answer);
  await expect(phone.command("answer_permission", { ...answer, behavior: "deny" })).rejects.toThrow("已经结束");
  await until(() => existsSync(join(host.cwd, "a")));
  expect(await host.page.call("remote:started-work", id)).toMatchObject([{ sessionId }]);
  // The run is in `silence` and would not end by itself, yet after this call no work of the phone
  // is left and its connection is closed.
  await host.page.call("remote:revoke", id, true);
  expect(await phone.ended()).toBe("4001 unauthorized");
  expect(await host.page.call("remote:started-work", id)).toEqual([]);
  const said = (await host.log()).filter((one) => one.type === "user" && one.uuid === "m1");
  expect(said).toHaveLength(1);

  // The pairing that worked above is refused now, so revoking also holds for later connections.
  await expect(connect(pairing, atHome(code))).rejects.toThrow("4001 authentication failed");
});

test("a phone reads the files of a session, and none that lie elsewhere on the computer", async () => {
  await turnOn();
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  const { sessionId, cwd } = host;
  // Both folders hold an `a.txt`, so the refusal below cannot come from a missing file.
  const elsewhere = join(process.env.HOME!, "私事");
  for (const folder of [cwd, elsewhere]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "a.txt"), "好");
  }
  const read = (path: string) => phone!.command("resolve_and_read_file", { sessionId, path });
  expect(await read("a.txt")).toMatchObject({ content: "好" });
  await expect(read(join(elsewhere, "a.txt"))).rejects.toThrow("不允许访问");
});

test.each<AgentRuntime>(["pi", "claude"])("a phone answers a question and a plan on %s", async (runtime) => {
  await turnOn(runtime);
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  const { sessionId } = host;
  await phone.command("set_permission_mode", { sessionId, mode: "plan" });
  const options = [
    { label: "甲", description: "第一份" },
    { label: "乙", description: "第二份" },
  ];
  const question = { question: "哪一份？", header: "文件", options, multiSelect: false };
  // One script for each request to the model: it asks, then offers its plan, and speaks once the
  // plan is accepted.
  host.provider.play(
    { steps: [{ call: "AskUserQuestion", with: { questions: [question] } }] },
    { steps: [{ call: "ExitPlanMode", with: { plan: "# 改甲" } }] },
    { steps: [{ say: "改好了" }] },
  );
  await phone.command("send_message", { sessionId, text: "改一下文件" });
  const asked = await until(async () => (await requestsOn(phone!)).questions[0]);
  // Plays a window where the person had begun to answer. The draft must vanish after the phone's
  // answer, which is checked further down.
  await host.page.call("drafts:write", "begun-answers", [[asked.requestId, { place: 0 }]], 1);
  await phone.command("answer_questions", { request: asked, answers: { "哪一份？": "甲" } });
  const plan = await until(async () => (await requestsOn(phone!)).plans[0]);
  expect(plan).toMatchObject({ plan: "# 改甲", choices: [{}, {}, {}, {}] });
  // What is written below a request answers it, once somebody can have read it.
  await new Promise((resolve) => setTimeout(resolve, 2100));
  // What a window had begun to answer is of no use any more.
  await until(async () => (await host.page.call("drafts:read", "begun-answers", asked.requestId)) === null);
  // While a plan waits, a message counts as an answer to it. This one says neither yes nor no, so
  // it is refused and the plan stays open for the next.
  await expect(phone.command("send_message", { sessionId, text: "嗯？" })).rejects.toThrow("这还不算回答");
  await phone.command("send_message", { sessionId, text: "好的，开始吧" });
  await until(() => phone!.events.some(({ payload }) => payload.event?.type === "run_idle"));
  const { messages } = await phone.command<{ messages: object[] }>("get_messages", { sessionId });
  expect(JSON.stringify(messages)).toContain("改好了");
  // The session began in `plan` mode. Agreeing in words has moved it to `auto`, with no separate
  // command for the mode.
  expect(await phone.command("get_session", { sessionId })).toMatchObject({ session: { permissionMode: "auto" } });

  // Of what a tool was asked, a phone hears when it wants to know.
  const call = messages.find((message) => JSON.stringify(message).includes('"AskUserQuestion"')) as { uuid: string };
  // The list names the tool but leaves out what it was asked. The full input comes with
  // `get_message`, by the message's `uuid`.
  expect(JSON.stringify(call)).not.toContain("哪一份");
  const whole = await phone.command("get_message", { sessionId, uuid: call.uuid });
  expect(JSON.stringify(whole)).toContain("哪一份");
});

test("a phone reads a chat along", async () => {
  await turnOn();
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  const conversation = await host.page.call("chat:create-conversation", "聊天", MODEL, host.channelId);
  const chosen = { conversationId: conversation.id, channelId: host.channelId, modelId: MODEL };
  host.provider.play({ steps: [{ say: "在" }] });
  await host.page.call("chat:send-message", { ...chosen, userMessage: "在吗", runId: "one", messageHistory: [] });
  // The message was sent from the desktop's window, and the phone never asked for this
  // conversation. It must hear of the end all the same.
  await until(() => phone!.chats.some(({ channel }) => channel === "chat:stream:complete"));
});

test("what a phone says after a break counts once, and what it has called off does not begin", async () => {
  await turnOn();
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  // The `creationId` is the same in both calls, so the one after the break has to return the first
  // session and not make another.
  const create = () =>
    phone!.command<{ session: { id: string } }>("create_session", { creationId: "s1", title: "新的" });
  const { session } = await create();
  await phone.breakLine();
  expect((await create()).session.id).toBe(session.id);

  const { sessionId } = host;
  // However far the message has come when the stop arrives.
  const [, stopped] = await Promise.allSettled([
    phone.command("send_message", { sessionId, text: "开始", messageId: "m1" }),
    phone.command("stop_run", { sessionId }),
  ]);
  expect(stopped).toMatchObject({ value: { outcome: "stopped" } });
  expect(await phone.command("get_session", { sessionId })).toMatchObject({ session: { active: false } });

  const proposal = { objective: "整理资料", rationale: "要做很多轮" };
  host.provider.play(
    { steps: [{ call: "mcp__goal_proposal__propose_goal", with: proposal }] },
    { steps: [{ say: "好" }] },
  );
  await phone.command("set_permission_mode", { sessionId, mode: "auto" });
  await phone.command("send_message", { sessionId, text: "开始吧" });
  const { id } = await until(async () => (await requestsOn(phone!)).goals[0]);
  // As with permissions, the same refusal may come twice without harm, but turning it into a yes
  // afterwards is an error.
  const refuse = { proposalId: id, accepted: false };
  await phone.command("answer_goal", refuse);
  await phone.command("answer_goal", refuse);
  expect((await requestsOn(phone)).goals).toEqual([]);
  await expect(phone.command("answer_goal", { ...refuse, accepted: true })).rejects.toThrow("已经处理过");
});

test("a session that a phone begins gets a channel on which it can run", async () => {
  await turnOn();
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  const [usual] = await host.page.call("channel:list");
  const { name, provider, baseUrl, models } = usual!;
  const added = { name, provider, baseUrl, models, apiKey: "key", enabled: true };
  // This channel serves Claude alone, while the host's session runs on pi. The phone asks for it
  // twice, and both times the session ends up on the host's own channel.
  const other = await host.page.call("channel:create", { ...added, agentRuntimes: ["claude"] });
  const wanted = { channelId: other.id, modelId: MODEL };
  expect(await phone.command("create_session", wanted)).toMatchObject({ session: { channelId: host.channelId } });
  const change = { sessionId: host.sessionId, ...wanted };
  expect(await phone.command("update_session", change)).toMatchObject({ session: { channelId: host.channelId } });

  // What was said in a session is not for whoever else has a channel.
  await host.page.call("channel:create", { ...added, agentRuntimes: ["pi"] });
  // A channel that fits pi has just been added, so there would be somewhere to go. An existing
  // session must still report its disabled channel and keep it on record.
  await host.page.call("channel:update", host.channelId, { enabled: false });
  const stale = { sessionId: host.sessionId, channelId: host.channelId, modelId: MODEL };
  await expect(phone.command("send_message", { ...stale, text: "继续" })).rejects.toThrow("渠道已停用");
  await expect(phone.command("update_session", stale)).rejects.toThrow("渠道已停用");
  expect(await host.record()).toMatchObject({ channelId: host.channelId });
});

test("what a phone sends while its session is forked goes to the model that is chosen meanwhile", async () => {
  await turnOn();
  const { page, sessionId, channelId } = host;
  const code = await showCode();
  phone = await connect(await pair(code), atHome(code));
  const forked = Promise.withResolvers<void>();
  // Holds the session's lock as a fork would, until `forked` is resolved. That fixes the order:
  // the message waits while the model is changed.
  const forking = portsAtWork().locks.hold(sessionId, "会话正在分叉，请稍候再试", () => forked.promise);
  // Not awaited here, since it cannot finish before the lock is released. Waiting at this point
  // would hang the test.
  const sending = phone.command("send_message", { sessionId, text: "继续", channelId, modelId: MODEL });
  // A round trip on the same connection, after the send, gives the message time to reach the host
  // before the model changes.
  await phone.command("get_session", { sessionId });
  const models = [MODEL, "riziro-large"].map((id) => ({ id, name: id, enabled: true }));
  // The channel has to offer the second model before the session can be moved to it.
  await page.call("channel:update", channelId, { models });
  await page.call("agent:update-session-model", sessionId, channelId, "riziro-large");
  forked.resolve();
  await Promise.all([forking, sending]);
  // The message named `MODEL`, but the choice made while it waited is the one that stays on
  // record.
  expect(await host.record()).toMatchObject({ modelId: "riziro-large" });
});

test("from elsewhere a phone knows the desktop by its key, also at another address", async () => {
  await turnOn();
  const { port } = await host.page.call("settings:get-kelvo-mode-status");
  // The outside address and the real port are the same here, so a connection made for use from
  // elsewhere can be tried on this computer.
  await host.page.call("settings:set-kelvo-public-endpoint", { host: "127.0.0.1", port });
  const code = await showCode();
  expect(code).toMatchObject({ v: 3, p: `127.0.0.1:${port}` });
  const pairing = await pair(code, fromElsewhere(code));

  // The desktop now announces another address, but the earlier code still leads to the same server
  // with the same key, so the pairing stays good.
  await host.page.call("settings:set-kelvo-public-endpoint", { host: "203.0.113.7", port });
  phone = await connect(pairing, fromElsewhere(code));
  await phone.command("list_sessions");
  phone.leave();
  await host.page.call("settings:set-kelvo-public-endpoint", { host: "::1", port });
  // A fresh code with the new address is combined with the old pairing, which shows that the phone
  // need not pair again when the address changes.
  phone = await connect(pairing, fromElsewhere(await showCode()));
  // Has the form of a real pin, 43 characters and a `=` as 32 bytes give in base64, so the refusal
  // is about the key and not about the form.
  const otherKey = `sha256/${"A".repeat(43)}=`;
  await expect(connect(pairing, { ...fromElsewhere(code), pin: otherKey })).rejects.toThrow("another key");
});

test("after a restart a phone learns that a goal rests, and has it go on with a word", async () => {
  await turnOn();
  const code = await showCode();
  const pairing = await pair(code);
  const { sessionId } = host;
  await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  host.provider.play({ steps: ["silence"] });
  await host.page.call("agent:goal-start", sessionId, "整理库存");
  // The goal's first request must have reached the model before the host is killed, or there would
  // be no interrupted work to find afterwards.
  await until(() => host.asked().length === 1);
  await host.restart({ isKilled: true });

  // Connecting fails until the restarted host listens again. Turning the error into `undefined`
  // makes `until` try once more.
  phone = await until(() => connect(pairing, atHome(code)).catch(() => undefined));
  const session = () => phone!.command<{ session: object }>("get_session", { sessionId });
  await until(async () => JSON.stringify(await session()).includes('"completedButUnconfirmed":true'));
  const { messages } = await phone!.command<{ messages: object[] }>("get_messages", { sessionId });
  expect(JSON.stringify(messages.at(-1))).toContain("发送“继续”接着做");
  const status = async () => (await host.page.call("agent:goal-get", sessionId))!.status;
  host.provider.play({ steps: [{ say: "停在第一排" }] });
  await phone!.command("send_message", { sessionId, text: "做到哪里了？" });
  await until(async () => JSON.stringify(await host.log()).includes("停在第一排"));
  // Waits for the turn to be over, as the goal's status is worth checking when nothing runs. A
  // question is answered, but the goal stays paused.
  await until(async () => !(await host.page.call("agent:get-session-activity", sessionId)));
  expect(await status()).toBe("paused");
  // The first script answers the word itself, and the second holds the request after it open, so
  // the goal is still at work when its status is read.
  host.provider.play({ steps: [{ say: "好" }] }, { steps: ["silence"] });
  await phone!.command("send_message", { sessionId, text: "继续" });
  await until(async () => (await status()) === "active");
});
