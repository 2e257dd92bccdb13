/** Whatever asks a model, with every service as strict and as odd as it really is. */
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createHttpClient } from "@riziro/desktop/network";
import { askOnce, generateText, openModel } from "@riziro/model-client";
import { channelSupportsAgentRuntime } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { services, type Script, type Service } from "../../../tools/model-provider";
import { pngOf } from "../../../tools/sample-files/png";
import { endsHeardBy, KEY, needsRuntime, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// This runs while the module loads, ahead of the hook below that starts the host.
provideHome({ RIZIRO_RETRY_BASE_MS: "10" });

/**
 * The same bytes serve both routes: agents read them from a file on disk, Chat gets them as a
 * base64 attachment.
 */
const PICTURE = pngOf([200, 30, 30]);
const RUNTIMES: AgentRuntime[] = ["pi", "claude"];

/**
 * One host serves all tests here, so its provider's requests and its page's events pile up. That
 * is why requests are forgotten before each test, and why waits go by a session's count or by a
 * run's id.
 */
let host: AgentHost;
beforeAll(async () => {
  host = await startAgentHost("pi");
  // The channels below carry each service's own baseUrl. With the local provider as manual proxy,
  // what is asked of those addresses ends up there.
  await host.page.call("proxy:update-settings", { enabled: true, mode: "manual", manualUrl: host.provider.url });
});
afterAll(() => host.end());

/**
 * The host stands in the title because one provider may be listed with several addresses.
 */
const serviceName = ({ provider, baseUrl }: Service) => `${provider} at ${new URL(baseUrl).host}`;

/** How often a session has come to rest. */
const idlesOf = (sessionId: string) =>
  host.page
    .received("agent:stream:event")
    .filter(([heard]) => heard.sessionId === sessionId)
    .filter(([{ payload }]) => payload.kind === "riziro_event" && payload.event.type === "run_idle").length;

/** In the order in which people try them, and back. */
const MAKERS = ["deepseek", "kimi", "glm", "qwen", "claude", "gpt", "gemini", "deepseek", "claude"];

// Each turn moves the same conversation to another service, so every maker after the first has to
// accept a history with thoughts and calls that others wrote. Coming back to deepseek and claude
// also shows each of them its own earlier turns among foreign ones.
describe("one conversation with the models of every maker, each with thoughts and calls", () => {
  // The key is the Service object itself. A maker that comes up again, in a later turn or a later
  // test, gets the channel it had before.
  const channels = new Map<Service, string>();
  // Call this one after another: the id is stored only once the channel is created, so two calls
  // at the same time for a new service would create two channels.
  async function channelOf(service: Service): Promise<string> {
    const { provider, baseUrl, agentBaseUrl, model } = service;
    const models = [{ id: model, name: model, enabled: true }];
    // The agentBaseUrl key is left out altogether where a service has none, rather than sent as
    // undefined.
    const record = { provider, baseUrl, ...(agentBaseUrl && { agentBaseUrl }), name: provider, apiKey: KEY, models };
    const id = channels.get(service) ?? (await host.page.call("channel:create", { ...record, enabled: true })).id;
    channels.set(service, id);
    return id;
  }
  // Makers are told by how the model's id begins, not by the provider, and the first fit in the
  // order of the services wins. A maker without any fit gives undefined in spite of the "!", and
  // the caller then fails on reading its fields.
  const serviceOf = (maker: string, isFit: (service: Service) => boolean) =>
    services.find((service) => service.model.startsWith(maker) && isFit(service))!;
  /** Beside pictures that a model cannot see. That it has not signed some thoughts, or knows no other roles, it says once. */
  const refusals = () => {
    // Each refusal gets its model in front, so the same words from two models count as two
    // different refusals below.
    const all = host.provider.requests.flatMap(({ model, refusal }) => (refusal ? `${model}: ${refusal}` : []));
    // Refusals over images are dropped however often they come.
    const others = all.filter((refusal) => !/image|参数有误/.test(refusal));
    // A refusal over a signature or a role is let through at its first place only. For two equal
    // ones at places 0 and 1, indexOf gives 0 both times: 0 < 0 drops the first, 0 < 1 keeps the
    // second, and the test fails on it.
    return others.filter((refusal, place) => !/signature|role/.test(refusal) || others.indexOf(refusal) < place);
  };

  // Refusals are gathered from all requests the provider remembers, so those of an earlier test
  // would count here. Within a test nothing is forgotten between turns, so "once" holds for the
  // whole conversation.
  beforeEach(() => host.provider.forgetRequests());

  test.each(RUNTIMES)("as an agent on %s", { timeout: 200_000 }, async (runtime) => {
    needsRuntime(runtime);
    const { page, workspace, provider } = host;
    const picture = join(host.cwd, "a.png");
    writeFileSync(picture, PICTURE);
    // One maker can be reached through a different service on each runtime, as only providers that
    // support the runtime are taken.
    const isFit = (service: Service) => channelSupportsAgentRuntime({ provider: service.provider }, runtime);
    const first = serviceOf("deepseek", isFit);
    const session = await page.call("agent:create-session", "试试", await channelOf(first), workspace.id, first.model);
    // The runtime is set before the first message, so the whole conversation runs on it.
    await page.call("agent:update-session-agent-runtime", session.id, runtime);
    for (const [turn, maker] of MAKERS.entries()) {
      const service = serviceOf(maker, isFit);
      const channelId = await channelOf(service);
      // Counted before the message goes out. Counted afterwards, a quick run might already be
      // included, and the wait for a higher number would never end.
      const before = idlesOf(session.id);
      // Where a tool's answer takes only text, its picture comes with words of the library.
      const when = ({ text }: { text: string }) => text.includes(session.id) || text.startsWith("Attached image");
      provider.play(
        { when, steps: [{ think: `${maker} 想` }, { call: "Read", with: { file_path: picture } }] },
        { when, steps: [{ think: `${maker} 再想` }, { say: `${maker} 看过了` }] },
      );
      // The session's id is in the text because the scripts above look for it; without it they
      // would not apply to this question.
      const userMessage = `第 ${turn} 问 ${session.id}`;
      await page.call("agent:send-message", { sessionId: session.id, userMessage, channelId, modelId: service.model });
      await until(() => idlesOf(session.id) > before);
      const { messages, outcomeStatus } = endsHeardBy(page).at(-1)!;
      const faults = messages.flatMap((message) => message._errorTitle ?? []);
      // The maker stands on both sides only so that a failing comparison shows at which switch it
      // broke.
      expect([maker, outcomeStatus, faults, refusals()]).toEqual([maker, "completed", [], []]);
      expect(JSON.stringify(messages)).toContain(`${maker} 看过了`);
    }
    // The last request has to hold what every maker said, so no switch has dropped or replaced
    // older turns. Claude's words are there since turn 4 already, so the check does not hang on
    // the answer of turn 8.
    const history = JSON.stringify(provider.requests.at(-1)!.body);
    for (const maker of MAKERS) expect(history).toContain(`${maker} 看过了`);
  });

  test("in Chat", async () => {
    const { page, provider } = host;
    const { id } = await page.call("chat:create-conversation");
    const upload = { conversationId: id, filename: "a.png", mediaType: "image/png", data: PICTURE.toString("base64") };
    const { attachment } = await page.call("chat:save-attachment", upload);
    for (const [turn, maker] of MAKERS.entries()) {
      // Chat has no agent runtime, so any service of the maker will do.
      const service = serviceOf(maker, () => true);
      // The page keeps the events of earlier turns, and a fresh id is what tells this turn's end
      // from theirs.
      const runId = randomUUID();
      const when = ({ text }: { text: string }) => text.includes(id);
      const call = { call: "suggest_agent_mode", with: { reason: "要改文件", suggestedPrompt: "改文件" } };
      provider.play(
        { when, steps: [{ think: `${maker} 想` }, call] },
        { when, steps: [{ think: `${maker} 再想` }, { say: `${maker} 看过了` }] },
      );
      // The page passes no earlier messages; only conversationId ties the turns together. The
      // picture is attached to turn 0 alone.
      await page.call("chat:send-message", {
        conversationId: id,
        runId,
        userMessage: `第 ${turn} 问 ${id}`,
        messageHistory: [],
        channelId: await channelOf(service),
        modelId: service.model,
        thinkingEnabled: true,
        enabledToolIds: ["agent-mode-recommend"],
        ...(turn === 0 && { attachments: [attachment] }),
      });
      const isOver = ([event]: readonly [{ runId: string }]) => event.runId === runId;
      // An error ends the wait as well, so a failed run shows up in the comparison below with its
      // message and not as a bare timeout.
      await until(() => [...page.received("chat:stream:complete"), ...page.received("chat:stream:error")].some(isOver));
      const { error, content } = (await page.call("chat:get-branch", id)).at(-1)!;
      // The content must be exactly the second script's words: neither the thoughts nor the call
      // may leak into the answer.
      expect([maker, error, content, refusals()]).toEqual([maker, undefined, `${maker} 看过了`, []]);
    }
  });
});

// The name comes first in each pair because "%s" prints the first value; the tests themselves use
// only the second.
describe.each(services.map((service) => [serviceName(service), service] as const))("%s", (_, service) => {
  const { provider, baseUrl, agentBaseUrl, model } = service;
  const address = { provider, baseUrl, ...(agentBaseUrl && { agentBaseUrl }) };
  let channelId: string;
  // The file's own beforeAll has run by now, so the host is there. All tests of a service share
  // this one channel.
  beforeAll(async () => {
    const models = [{ id: model, name: model, enabled: true }];
    ({ id: channelId } = await host.page.call("channel:create", {
      ...address,
      name: provider,
      apiKey: KEY,
      enabled: true,
      models,
    }));
  });

  // Keeps the refusals shown with a failure to those of the test that failed.
  beforeEach(() => host.provider.forgetRequests());
  /** Why requests were refused, for who wants to know why a test fails. */
  const refusals = () => host.provider.requests.flatMap(({ refusal = [] }) => refusal).join("\n");

  /** For questions with this word only: what one test leaves over is not for the next. */
  const play = (word: string, ...scripts: Script[]) =>
    host.provider.play(...scripts.map((script): Script => ({ ...script, when: ({ text }) => text.includes(word) })));

  test("the test of the channel", async () => {
    // This passes address and key directly instead of the saved channel's id. Without a runtime
    // the key is left out of the request.
    const ask = (runtime?: AgentRuntime) =>
      host.page.call("channel:test-direct", {
        ...address,
        requestId: randomUUID(),
        apiKey: KEY,
        modelId: model,
        ...(runtime && { runtime }),
      });
    const answers = [await ask(), await ask("pi")];
    // The joined refusals are the message of the failure, so the provider's reason is printed
    // beside the two results.
    expect(answers, refusals()).toMatchObject([{ success: true }, { success: true }]);
  });

  test("Chat, with a picture, a tool, thoughts and a second question", async () => {
    const { page } = host;
    const { id } = await page.call("chat:create-conversation");
    const upload = { conversationId: id, filename: "a.png", mediaType: "image/png", data: PICTURE.toString("base64") };
    const { attachment } = await page.call("chat:save-attachment", upload);
    // Resolves with the newest message of the branch once this very run has completed or failed,
    // so callers can look at error and content together.
    async function ask(userMessage: string, more: object) {
      const runId = randomUUID();
      const request = { conversationId: id, runId, userMessage, messageHistory: [] as [], channelId, modelId: model };
      await page.call("chat:send-message", { ...request, ...more });
      const isOver = ([event]: readonly [{ runId: string }]) => event.runId === runId;
      await until(() => [...page.received("chat:stream:complete"), ...page.received("chat:stream:error")].some(isOver));
      return (await page.call("chat:get-branch", id)).at(-1)!;
    }
    const call = { call: "suggest_agent_mode", with: { reason: "要改文件", suggestedPrompt: "改文件" } };
    // Blank text between a thought and a call is a case of its own in the history that goes back
    // to the service. It may also stay in the stored answer, which is why the first content is
    // trimmed before comparing and the second is not.
    play(id, { steps: [{ think: "想一想" }, { say: " \n" }, call] }, { steps: [{ think: "再想" }, { say: "第一答" }] });
    const thinking = { thinkingEnabled: true, attachments: [attachment], enabledToolIds: ["agent-mode-recommend"] };
    const first = await ask(`看看这张图 ${id}`, thinking);
    play(id, { steps: [{ say: "第二答" }] });
    // Asked without thinking, tools or attachment, though the conversation already holds all
    // three.
    const second = await ask(`然后呢 ${id}`, {});
    expect([first.error, first.content.trim(), second.error, second.content], refusals()).toEqual([
      undefined,
      "第一答",
      undefined,
      "第二答",
    ]);
    // No script is played for the title, so only its being there is checked. A null result fails
    // here too.
    expect((await page.call("chat:regenerate-title", id))?.title).toBeTruthy();
  });

  test("suggestions and plugins", async () => {
    // This test goes round the host and uses the model client directly, so it needs its own client
    // with the provider as proxy.
    const http = createHttpClient({ proxyUrl: async () => host.provider.url, userAgent: "Riziro/test" });
    const channel = {
      ...address,
      id: channelId,
      name: provider,
      enabled: true,
      models: [{ id: model, enabled: true }],
    };
    // The three functions stand in for the host's store: they hand over the channel built above,
    // its key and no route.
    const opened = openModel(
      { findChannel: () => channel, keyOf: () => KEY, routeOf: () => undefined },
      channelId,
      model,
    );
    // One limit of ten seconds for both questions together, not for each.
    const signal = AbortSignal.timeout(10_000);
    const question = { system: "你猜下一句", user: "你好", maxTokens: 256, wantsJson: false, signal };
    expect(await askOnce(http, opened, question)).toBeTruthy();
    // The channel's id is the word to match, and it is repeated in the prompt below.
    play(channelId, { steps: [{ say: "写好了" }] });
    const order = { prompt: `写一句 ${channelId}`, system: "简短", maxTokens: 2048, mostText: 1000, signal };
    expect(await generateText(http, opened, order)).toBe("写好了");
    await http.close();
  });

  // Runtimes that the provider does not support get no test at all.
  test.each(RUNTIMES.filter((runtime) => channelSupportsAgentRuntime({ provider }, runtime)))(
    "an agent on %s, with a picture and a second turn",
    async (runtime) => {
      needsRuntime(runtime);
      const { page, workspace } = host;
      const session = await page.call("agent:create-session", "试试", channelId, workspace.id, model);
      await page.call("agent:update-session-agent-runtime", session.id, runtime);
      const picture = join(host.cwd, "a.png");
      writeFileSync(picture, PICTURE);
      // Plays the scripts, asks, and waits for one more rest than before. The result is the
      // outcome followed by any error titles: a clean turn gives ["completed"], while one with a
      // fault X gives ["completed", "X"] and fails the comparison.
      async function turn(userMessage: string, ...scripts: Script[]) {
        const before = idlesOf(session.id);
        play(session.id, ...scripts);
        const words = `${userMessage} ${session.id}`;
        await page.call("agent:send-message", { sessionId: session.id, userMessage: words, channelId, modelId: model });
        await until(() => idlesOf(session.id) > before);
        const { messages, outcomeStatus } = endsHeardBy(page).at(-1)!;
        return [outcomeStatus, ...messages.flatMap((message) => message._errorTitle ?? [])];
      }
      const look = { call: "Read", with: { file_path: picture } };
      // The picture reaches the model as the result of a tool here, not as an attachment, and the
      // second turn sends that result along again as history.
      const first = await turn(
        "看看 a.png",
        { steps: [{ think: "先看图" }, { say: " \n" }, look] },
        { steps: [{ say: "看过了" }] },
      );
      const second = await turn("然后呢", { steps: [{ say: "没有了" }] });
      expect([first, second], refusals()).toEqual([["completed"], ["completed"]]);
    },
  );
});
