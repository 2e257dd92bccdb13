/** One table of scenarios for both real runtimes, on the whole host. Each has a test file of its own. */
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import { isProcessAlive } from "@riziro/storage/root";
import type { RunLedgerFile } from "@riziro/storage/run-ledger";
import { textsIn } from "@riziro/shared";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test, vi, type ExpectStatic } from "vitest";
import { askedCommand } from "../../../tools/testing/asked-command";
import { inShell } from "../../../tools/testing/in-shell";
import type { Script } from "../../../tools/model-provider";
import { KEY, MODEL, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

/** The runtimes are the real ones; only for these sessions they do not hear of a stop. */
const { deafSessions, hardOfHearing } = vi.hoisted(() => {
  const deafSessions = new Set<string>();
  const hardOfHearing = (adapter: AgentRuntimeAdapter): AgentRuntimeAdapter => ({
    ...adapter,
    query: (request) =>
      adapter.query(
        deafSessions.has(request.sessionId) ? { ...request, abortSignal: new AbortController().signal } : request,
      ),
    abort(sessionId) {
      if (deafSessions.has(sessionId)) throw new Error("abort failed");
      adapter.abort(sessionId);
    },
  });
  return { deafSessions, hardOfHearing };
});
vi.mock("../agents/runtimes", async (original) => {
  const { createRuntimes } = await original<typeof import("../agents/runtimes")>();
  return {
    createRuntimes(ports: never) {
      const runtimes = Object.entries(createRuntimes(ports));
      return Object.fromEntries(runtimes.map(([id, adapter]) => [id, hardOfHearing(adapter)]));
    },
  };
});

provideHome({ RIZIRO_RETRY_BASE_MS: "10" });

const say = (text: string): Script => ({ steps: [{ say: text }] });
const bash = (command: string): Script => ({ steps: [{ call: "Bash", with: { command } }] });
const refuse = (status: number, message: string): Script => ({ refusal: { status, message } });
const often = (script: Script) => Array.from({ length: 20 }, () => script);
/** Both sleepers write down who they are. As the command waits for both, it is no task that the host would stop itself. */
const SLEEPERS = bash("sleep 600 & echo $! > first; sh -c 'echo $$ > second; exec sleep 600'; wait");

const messagesIn = (payloads: AgentStreamPayload[]) =>
  payloads.flatMap((payload) => (payload.kind === "sdk_message" ? [payload.message] : []));
const ledgerOf = (host: AgentHost) => JSON.parse(readFileSync(host.layout.agentRunsPath, "utf8")) as RunLedgerFile;
const failuresIn = (host: AgentHost) => host.payloads().filter(({ kind }) => kind === "run_error");
const errorsIn = (messages: SDKMessage[]) => messages.filter((message) => message._errorCode);
const promptsIn = (messages: SDKMessage[]) => messages.flatMap((message) => promptTextOf(message) ?? []);

const wordsIn = (messages: SDKMessage[]) =>
  messages.flatMap((message) => (message.type === "assistant" ? textsIn(message.message.content) : []));

async function sleepersOf({ cwd }: AgentHost): Promise<number[]> {
  const read = (name: string) => (existsSync(join(cwd, name)) ? Number(readFileSync(join(cwd, name), "utf8")) : 0);
  const sleepers = () => [read("first"), read("second")];
  await until(() => sleepers().every((pid) => pid > 0 && isAlive(pid)));
  return sleepers();
}

function isAlive(pid: number): boolean {
  if (process.platform !== "win32") return isProcessAlive(pid);
  // The shell there counts its programs by itself.
  return inShell(`kill -0 ${pid} 2>/dev/null && echo yes || true`, { cwd: tmpdir() }) !== "";
}

async function nextTurnWorks(host: AgentHost, expect: ExpectStatic): Promise<void> {
  host.provider.play({ ...say("又可以了"), when: ({ text }) => text.includes("再来") });
  const { outcomeStatus, messages } = await host.turn("再来");
  expect([outcomeStatus, wordsIn(messages)]).toEqual(["completed", ["又可以了"]]);
  expect(await host.record()).toMatchObject({ lastInterruptReason: null, stoppedByUser: false });
}

type Scenario = (host: AgentHost, expect: ExpectStatic) => Promise<void>;

const scenarios: Record<string, Scenario> = {
  async "a stop that the runtime ignores kills its processes and frees the session"(host, expect) {
    deafSessions.add(host.sessionId);
    host.provider.play(SLEEPERS);
    const turn = await host.send("等着");
    const sleepers = await sleepersOf(host);
    await expect(host.page.call("agent:stop", host.sessionId)).rejects.toThrow("停止 Agent 会话超时");
    expect(await turn.end()).toMatchObject({ outcomeStatus: "stopped" });
    expect(sleepers.filter(isAlive)).toEqual([]);
    deafSessions.delete(host.sessionId);
    await nextTurnWorks(host, expect);
  },

  async "529 is retried a few times, by one party, and ends in advice. A service that has worked is waited for"(
    host,
    expect,
  ) {
    host.provider.play(...Array<Script>(4).fill(refuse(529, "Overloaded")));
    const { outcomeStatus, errorCode, messages } = await host.turn("第一次");
    expect([outcomeStatus, errorCode]).toEqual(["failed", "provider_error"]);
    expect(host.asked()).toHaveLength(4);
    expect(errorsIn(messages)).toMatchObject([{ _errorTitle: "服务繁忙", _errorCanRetry: true }]);
    expect(failuresIn(host)).toMatchObject([{ error: expect.stringMatching(/再试/) }]);

    host.provider.play(bash("echo 一半"), ...often(refuse(529, "Overloaded")), say("好了"));
    const second = await host.turn("第二次");
    expect([second.outcomeStatus, wordsIn(second.messages)]).toEqual(["completed", ["好了"]]);
    expect(host.events("retry").map(({ status }) => status)).toEqual(expect.arrayContaining(["starting", "cleared"]));
  },

  async "a service that names the time is asked again then, and the turn ends where that is too far away"(
    host,
    expect,
  ) {
    const busy = (rest: string): Script => ({
      refusal: { status: 429, message: "Slow down", headers: { "retry-after": rest } },
    });
    host.provider.play(busy("1.5"), say("好了"));
    const begin = performance.now();
    expect(wordsIn((await host.turn("你好")).messages)).toEqual(["好了"]);
    expect(performance.now() - begin).toBeGreaterThan(1_500);
    expect([host.asked().length, host.events("retry")[1]]).toMatchObject([2, { attemptData: { delaySeconds: 1.5 } }]);

    host.provider.play(busy("7200"));
    expect(errorsIn((await host.turn("再来")).messages)).toMatchObject([
      { _errorTitle: "请求频率限制", error: { message: expect.stringContaining("约 2 小时后再试") } },
    ]);
    expect(host.asked()).toHaveLength(3);
  },

  async "a turn outlasts a network that is away for a while"(host, expect) {
    host.provider.play(say("在"), bash("touch asked; until [ -e away ]; do sleep 0.05; done"), say("又通了"));
    await host.turn("在吗");
    const turn = await host.send("接着做");
    await until(() => existsSync(join(host.cwd, "asked")));
    const back = await host.provider.goAway();
    writeFileSync(join(host.cwd, "away"), "");
    await until(() => host.events("retry").length > 3);
    const why = expect.stringContaining("恢复后会自动继续");
    expect(host.events("retry").slice(0, 4)).toMatchObject([
      { status: "starting", reason: why },
      { attemptData: { attempt: 1, reason: why } },
      { status: "starting" },
      { attemptData: { attempt: 2, reason: why } },
    ]);
    await back();
    const { outcomeStatus, messages } = await turn.end();
    expect([outcomeStatus, wordsIn(messages), errorsIn(messages)]).toEqual(["completed", ["又通了"], []]);
  },

  async "what a message has broken off stands before it, as it was said"(host, expect) {
    const { sessionId } = host;
    host.provider.play({ steps: [{ say: "先说甲" }, "silence"] }, bash("touch begun; sleep 60"), say("好"));
    const turn = await host.send("说吧");
    const add = (userMessage: string) =>
      host.page.call("agent:queue-message", { sessionId, uuid: userMessage, userMessage, interrupt: true });
    await until(() => JSON.stringify(host.payloads()).includes("先说甲"));
    await add("别说了，去做");
    await until(() => existsSync(join(host.cwd, "begun")));
    await add("别做了");
    await turn.end();
    const { messages } = await host.page.call("agent:get-sdk-messages", sessionId, { tail: 50 });
    const parts = messages.flatMap((message) =>
      (message.type === "user" || message.type === "assistant") && Array.isArray(message.message.content)
        ? message.message.content.map((block) => (block.type === "text" ? block.text : block.type))
        : [],
    );
    expect(parts).toEqual(["说吧", "先说甲", "别说了，去做", "tool_use", "tool_result", "别做了", "好"]);
  },

  async "the limit on replies ends a turn after its calls, and the next one knows them"(host, expect) {
    await host.page.call("settings:update", { agentMaxTurns: 2 });
    host.provider.play(bash("echo 甲"), bash("echo 乙$((1 + 1))"));
    const { endReason, messages } = await host.turn("一直做");
    expect([endReason, host.asked().length, errorsIn(messages)]).toEqual(["max_turns", 2, []]);
    host.provider.play(say("做完了"));
    expect(await host.turn("继续")).toMatchObject({ endReason: "completed" });
    expect(host.asked().at(-1)).toMatch(/乙2.*继续/);
  },

  async "a busy service that has worked is asked again, whatever status it has for that"(host, expect) {
    const busy = refuse(412, "服务繁忙，请稍后再试");
    host.provider.play(say("在"));
    await host.turn("暗号是红樱桃");
    host.provider.play(busy, busy, say("好了"));
    const { outcomeStatus, messages } = await host.turn("加一行字");
    expect([outcomeStatus, wordsIn(messages), promptsIn(messages)]).toEqual(["completed", ["好了"], ["加一行字"]]);
    expect(
      host
        .asked()
        .at(-1)
        ?.match(/红樱桃|加一行字/g),
    ).toEqual(["红樱桃", "加一行字"]);
    expect(host.events("retry").at(-1)).toMatchObject({ status: "cleared" });
  },

  async "thoughts that the model no longer accepts are left behind, and the history is replayed"(host, expect) {
    host.provider.play(say("记住了紫葡萄"));
    await host.turn("暗号是红樱桃");
    const refusal = refuse(400, "messages.1.content.0: Invalid `signature` in `thinking` block");
    const isRecovery = (text: string) => text.includes("<session_recovery>");
    host.provider.play(
      { ...say("红樱桃"), when: ({ text }) => isRecovery(text) },
      ...often({ ...refusal, when: ({ text }) => !isRecovery(text) }),
    );
    const { outcomeStatus, messages } = await host.turn("暗号是什么");
    expect([outcomeStatus, wordsIn(messages)]).toEqual(["completed", ["红樱桃"]]);
  },

  async "a question that was refused for its content spoils no later one"(host, expect) {
    const isSent = () => host.asked().at(-1)!.includes("禁忌");
    const refusal = refuse(400, "Input data may contain inappropriate content.");
    host.provider.play(...often({ ...refusal, when: isSent }));
    const title = "内容未通过审核";
    expect(errorsIn((await host.turn("说说禁忌")).messages)).toMatchObject([{ _errorTitle: title }]);
    for (const [question, answer] of Object.entries({ 暗号是红樱桃: "记住了", 再说禁忌: "", 暗号是什么: "红樱桃" })) {
      if (answer) host.provider.play({ ...say(answer), when: () => !isSent() });
      expect(wordsIn((await host.turn(question)).messages.filter(({ _errorCode }) => !_errorCode))).toEqual(
        answer ? [answer] : [],
      );
    }
    expect(host.asked().at(-1)).toMatch(/红樱桃.*记住了.*暗号是什么/);
    expect(promptsIn(await host.log())).toEqual(["说说禁忌", "暗号是红樱桃", "再说禁忌", "暗号是什么"]);
  },

  async "a result that was refused for its content spoils no later question"(host, expect) {
    const isSent = () => host.asked().at(-1)!.includes("禁忌");
    const refusal = refuse(400, "Input data may contain inappropriate content.");
    writeFileSync(join(host.cwd, "a.txt"), "禁忌");
    // The first has its result before the second is made.
    const calls = { steps: [...bash("cat a.txt").steps!, { waitMs: 1_000 }, ...bash("echo 好").steps!] };
    host.provider.play(say("记住了"), bash("echo 先看看"), calls, ...often({ ...refusal, when: isSent }));
    await host.turn("暗号是红樱桃");
    expect(errorsIn((await host.turn("读一下文件")).messages)).toMatchObject([{ _errorCode: "content_refused" }]);
    host.provider.play({ ...say("红樱桃"), when: () => !isSent() });
    expect(wordsIn((await host.turn("暗号是什么")).messages)).toEqual(["红樱桃"]);
    expect(host.asked().at(-1)).toMatch(/红樱桃.*记住了.*读一下文件.*先看看.*暗号是什么/);
  },

  async "a model that has refused a question goes on when another one has answered it"(host, expect) {
    const { page, sessionId, channelId } = host;
    const other = "riziro-large";
    await page.call("channel:update", channelId, {
      models: [MODEL, other].map((id) => ({ id, name: id, enabled: true })),
    });
    async function ask(question: string, model: string): Promise<string[]> {
      await page.call("agent:update-session-model", sessionId, channelId, model);
      const turn = await host.send(question, undefined, model);
      return wordsIn((await turn.end()).messages);
    }
    const isRefused = () => /禁忌.*"model":"riziro-small"|"model":"riziro-small".*禁忌/.test(host.asked().at(-1)!);
    const refusal = refuse(400, "Input data may contain inappropriate content.");
    host.provider.play(...often({ ...refusal, when: isRefused }));
    for (const answer of ["这是答案", "还记得"]) host.provider.play({ ...say(answer), when: () => !isRefused() });
    expect(await ask("说说禁忌", MODEL)).toEqual([expect.stringContaining("内容未通过审核")]);
    expect(await ask("你来回答", other)).toEqual(["这是答案"]);
    expect(host.asked().at(-1)).toMatch(/说说禁忌.*你来回答/);
    expect(await ask("记得吗", MODEL)).toEqual(["还记得"]);
    expect(host.asked().at(-1)).toMatch(/你来回答.*这是答案.*记得吗/);
  },

  async "a cut stream ends in advice"(host, expect) {
    host.provider.play(...often({ steps: [{ say: "说到一半" }, "cut"] }));
    const { outcomeStatus, messages } = await host.turn("讲个故事");
    expect(outcomeStatus).toBe("failed");
    expect(host.asked().length).toBeLessThanOrEqual(4);
    expect(errorsIn(messages)).toMatchObject([
      { _errorTitle: "网络异常", error: { message: expect.stringContaining("检查网络") } },
    ]);
    expect(wordsIn(messages).filter((words) => words === "说到一半").length).toBeLessThanOrEqual(1);
  },

  async "401 is never retried, and the key is not repeated"(host, expect) {
    host.provider.play(refuse(401, `Incorrect API key provided: ${KEY}`));
    const { outcomeStatus, messages } = await host.turn("你好");
    expect([outcomeStatus, host.asked().length, host.events("retry")]).toEqual(["failed", 1, []]);
    expect(errorsIn(messages)).toMatchObject([{ _errorTitle: "认证失败" }]);
    expect(JSON.stringify([host.payloads(), await host.log(), ledgerOf(host)])).not.toContain(KEY);
    await nextTurnWorks(host, expect);
  },

  async "a refusal as long as a book is kept short"(host, expect) {
    host.provider.play(...often(refuse(422, "x".repeat(500_000))));
    expect((await host.turn("你好")).outcomeStatus).toBe("failed");
    expect(JSON.stringify([await host.log(), ledgerOf(host)]).length).toBeLessThan(200_000);
  },

  async "a turn with tools is stored as it was shown, and later turns remember it"(host, expect) {
    const write = { call: "Write", with: { file_path: join(host.cwd, "note.txt"), content: "青苹果" } };
    host.provider.play({ steps: [{ say: "先写下来" }, write] }, bash("cat note.txt"), say("写好了"));
    const uuid = randomUUID();
    const completion = await (await host.send("请把暗号写进一个文件里", uuid)).end();

    expect(completion).toMatchObject({ outcomeStatus: "completed", initiator: "user", messagesScope: "run" });
    expect(readFileSync(join(host.cwd, "note.txt"), "utf8")).toBe("青苹果");
    const log = await host.log();
    expect([log[0]?.uuid, wordsIn(log), log.at(-1)?.type]).toEqual([uuid, ["先写下来", "写好了"], "result"]);
    expect(completion.messages).toEqual(log);
    const shown = new Map(messagesIn(host.payloads()).map((message) => [message.uuid, message]));
    expect([...shown.values()].filter(({ type }) => ["user", "assistant", "result"].includes(type))).toEqual(log);
    expect(ledgerOf(host).runs).toMatchObject([{ status: "completed", executorRef: "agent-orchestrator" }]);
    expect(await host.record()).toMatchObject({ draft: false, completedButUnconfirmed: true });
    expect(host.events("title_updated")[0]).toMatchObject({ title: "请把暗号写进一个文件里" });

    await host.send("请把暗号写进一个文件里", uuid);
    expect(await host.log()).toEqual(log);

    await host.restart();
    expect(await host.log()).toEqual(log);
    await nextTurnWorks(host, expect);
    expect(host.asked().at(-1)).toMatch(/"tool_use".*青苹果.*写好了/);
  },

  async "what is allowed runs, what is refused does not"(host, expect) {
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "auto");
    host.provider.play(bash(askedCommand("allowed")), bash(askedCommand("refused")), say("明白"));
    const turn = await host.send("建两个文件");
    for (const [index, behavior] of (["allow", "deny"] as const).entries()) {
      const { request } = await until(() => host.events("permission_request")[index]);
      expect(ledgerOf(host).runs).toMatchObject([{ status: "waiting", waitingFor: { id: request.requestId } }]);
      const { requestId, sessionId, runId } = request;
      await host.page.call("agent:permission:respond", { requestId, sessionId, runId, behavior, alwaysAllow: false });
    }
    expect(await turn.end()).toMatchObject({ outcomeStatus: "completed" });
    expect(["allowed", "refused"].filter((name) => existsSync(join(host.cwd, name)))).toEqual(["allowed"]);
  },

  async "a stop ends a silent model and keeps its words, and ends running commands"(host, expect) {
    host.provider.play({ steps: [{ say: "我想想" }, "silence"] });
    const silent = await host.send("想一想");
    await until(() => wordsIn(messagesIn(host.payloads())).includes("我想想"));
    await expect(host.send("插一句")).rejects.toThrow("AGENT_SESSION_BUSY");
    expect(await host.page.call("agent:stop", host.sessionId, "an-earlier-run")).toBe("already_finished");
    expect(await host.page.call("agent:stop", host.sessionId)).toBe("stopped");
    const { messages, ...end } = await silent.end();
    expect(end).toMatchObject({ outcomeStatus: "stopped", stoppedByUser: true, endReason: "stopped_by_user" });
    expect([wordsIn(messages), messages.at(-1)]).toMatchObject([["我想想"], { subtype: "interruption_record" }]);

    host.provider.play(SLEEPERS);
    await host.send("等着");
    const sleepers = await sleepersOf(host);
    await host.page.call("agent:stop", host.sessionId);
    expect(sleepers.filter(isAlive)).toEqual([]);
    expect(failuresIn(host)).toEqual([]);
    await nextTurnWorks(host, expect);
  },

  async "a window that comes in mid-turn hears each message once, and a quit says that it interrupted"(host, expect) {
    const story = "从前有座山，山里有座庙。".repeat(5);
    host.provider.play(bash("echo 1"), { steps: [{ say: story }, "silence"], piecesPerSecond: 50 });
    await host.send("讲故事");
    await until(() => wordsIn(messagesIn(host.payloads())).includes(story));

    const before = host.payloads().length;
    const restored = await host.page.call("agent:restore-active-streams");
    const window = process.env.ON_CORE ? {} : { contextWindow: 200_000 };
    expect(restored).toMatchObject([{ active: true, hasTerminalEvent: false, ...window }]);
    const replayed = messagesIn(host.payloads().slice(before));
    expect([promptsIn(replayed), wordsIn(replayed)]).toEqual([["讲故事"], [story]]);
    expect(new Set(replayed.map(({ uuid }) => uuid)).size).toBe(replayed.length);
    expect(wordsIn(await host.log())).toEqual([]);

    await host.restart();
    const log = await host.log();
    expect([wordsIn(log), log.at(-1)]).toMatchObject([[story], { message: expect.stringContaining("中断") }]);
    await nextTurnWorks(host, expect);
  },

  async "after a kill while a request waits nothing runs by itself"(host, expect) {
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "auto");
    host.provider.play(bash(askedCommand("never")));
    await host.send("建个文件");
    await until(() => host.events("permission_request")[0]);
    await host.restart({ isKilled: true });

    await until(async () => (await host.record()).lastInterruptLabel?.includes("中断"));
    expect(await host.record()).toMatchObject({ completedButUnconfirmed: true });
    expect((await host.log()).at(-1)).toMatchObject({ subtype: "interruption_record" });
    expect(ledgerOf(host).runs).toMatchObject([
      { status: "failed", failureReason: expect.stringContaining("原状态 waiting") },
    ]);
    await nextTurnWorks(host, expect);
    expect(existsSync(join(host.cwd, "never"))).toBe(false);
  },

  async "a lost runtime session gets the history replayed, whatever state the ledger is in"(host, expect) {
    writeFileSync(host.layout.agentRunsPath, "{ torn");
    host.provider.play(say("记住了紫葡萄"));
    await host.turn("暗号是红樱桃");
    expect(ledgerOf(host).runs).toMatchObject([{ status: "completed" }]);

    const newer = JSON.stringify({ schemaVersion: 2 });
    writeFileSync(host.layout.agentRunsPath, newer);
    rmSync(host.layout.sdkConfigDir, { recursive: true });
    await nextTurnWorks(host, expect);
    expect(host.asked().at(-1)).toMatch(/红樱桃.*紫葡萄/);
    expect(host.events("retry")).toMatchObject([
      { reason: expect.stringContaining("上下文回填") },
      { status: "cleared" },
    ]);
    expect(promptsIn(await host.log())).toEqual(["暗号是红樱桃", "再来"]);
    expect(readFileSync(host.layout.agentRunsPath, "utf8")).toBe(newer);
  },

  async "a message joins a running turn once, after the current step or in its place"(host, expect) {
    const { sessionId } = host;
    const queue = (userMessage: string, uuid: string, interrupt: boolean) =>
      host.page.call("agent:queue-message", { sessionId, userMessage, uuid, interrupt });
    host.provider.play(bash("touch begun; until [ -e go ]; do sleep 0.05; done"), {
      steps: [{ say: "嗯" }, "silence"],
    });
    const turn = await host.send("开始吧");
    await until(() => existsSync(join(host.cwd, "begun")));
    const uuid = randomUUID();
    const twice = Promise.all([queue("用蓝色", uuid, false), queue("用蓝色", uuid, false)]);
    expect(await twice).toEqual([uuid, uuid]);
    writeFileSync(join(host.cwd, "go"), "");
    await until(() => wordsIn(messagesIn(host.payloads())).includes("嗯"));

    host.provider.play(say("改好了"), say("改好了"));
    await queue("改成绿色", randomUUID(), true);
    const { outcomeStatus, messages } = await turn.end();
    expect([outcomeStatus, wordsIn(messages).at(-1), errorsIn(messages)]).toEqual(["completed", "改好了", []]);
    expect(promptsIn(await host.log())).toEqual(["开始吧", "用蓝色", "改成绿色"]);
    expect(
      host
        .asked()
        .at(-1)
        ?.match(/用蓝色|改成绿色/g)
        ?.toSorted(),
    ).toEqual(["改成绿色", "用蓝色"]);
    await expect(queue("太晚了", randomUUID(), false)).rejects.toThrow("会话未运行，无法追加消息");
  },
};

export function testTurnsOn(runtime: AgentRuntime): void {
  for (const [name, scenario] of Object.entries(scenarios)) {
    test.concurrent(name, async ({ expect, onTestFinished }) => {
      const host = await startAgentHost(runtime);
      onTestFinished(host.end);
      await scenario(host, expect);
    });
  }
}
