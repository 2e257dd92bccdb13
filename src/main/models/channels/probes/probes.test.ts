/*
 * Runs the probes against model providers on this machine, mostly through the calls that a page
 * makes. Each test gets a fresh desktop and two providers: `provider` is the one meant, and
 * `elsewhere` stands for any address that must not receive the key. The providers record their
 * requests, so the tests check what was sent as well as what the person is told.
 */
import type { Channel, ChannelProbeInput } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startModelProvider, type ModelProvider } from "../../../../../tools/model-provider";
import { createChannelProbes } from ".";
import { startTestDesktop, type TestDesktop } from "../test-desktop";

/**
 * Holds `/` and `+`, so its encoded form differs from the plain one and the search for leaks has
 * to look for both.
 */
const KEY = "sk-test/+0123456789abcdef";

let desktop: TestDesktop;
let provider: ModelProvider;
let elsewhere: ModelProvider;
beforeEach(async () => {
  // Started first, because `provider` needs its address as the goal of redirects.
  elsewhere = await startModelProvider({ key: KEY });
  provider = await startModelProvider({ key: KEY, elsewhere: `${elsewhere.url}/v1/models` });
  desktop = await startTestDesktop();
});
afterEach(async () => {
  await desktop.end();
  await provider.close();
  await elsewhere.close();
});

/**
 * The input comes last and replaces any default, such as the key with an empty one.
 */
const probe = (input: Partial<ChannelProbeInput>): ChannelProbeInput => ({
  requestId: "r1",
  provider: "openai",
  baseUrl: `${provider.url}/v1`,
  apiKey: KEY,
  ...input,
});

/**
 * Here the key comes after the input, so a saved channel has the right key whatever a test passes.
 */
function create(input: Partial<Channel> = {}): Promise<Channel> {
  return desktop.page.call("channel:create", {
    name: "我的渠道",
    provider: "openai",
    baseUrl: `${provider.url}/v1`,
    models: [],
    enabled: true,
    ...input,
    apiKey: KEY,
  });
}

// `asked` holds the wire format and path of the first catalog request, then those of the model
// test. For `ollama` the two formats differ.
test.each<[name: string, path: string, input: Partial<ChannelProbeInput>, asked: string[]]>([
  ["openai", "/v1", {}, ["openai-chat", "/v1/models", "openai-chat", "/v1/chat/completions"]],
  ["openai-responses", "/v1", {}, ["openai-chat", "/v1/models", "openai-responses", "/v1/responses"]],
  [
    "xai",
    "/v1",
    { apiProtocol: "chat-completions" },
    ["openai-chat", "/v1/models", "openai-chat", "/v1/chat/completions"],
  ],
  ["custom", "", {}, ["openai-chat", "/v1/models", "openai-chat", "/v1/chat/completions"]],
  ["anthropic", "", {}, ["anthropic", "/v1/models", "anthropic", "/v1/messages"]],
  ["anthropic", "", { runtime: "claude" }, ["anthropic", "/v1/models", "anthropic", "/v1/messages"]],
  [
    "kimi-api",
    "/anthropic/v1",
    { runtime: "pi" },
    ["anthropic", "/anthropic/v1/models", "anthropic", "/anthropic/v1/messages"],
  ],
  ["custom", "/v1", { runtime: "claude" }, ["anthropic", "/v1/models", "anthropic", "/v1/messages"]],
  ["deepseek", "/v1", {}, ["openai-chat", "/v1/models", "openai-chat", "/v1/chat/completions"]],
  ["ollama", "", {}, ["ollama", "/api/tags", "anthropic", "/v1/messages"]],
  ["google", "", {}, ["google", "/v1beta/models", "google", "/v1beta/models/riziro-small:generateContent"]],
])("%s at '%s' %o lists its models and answers in its own protocol", async (id, path, input, asked) => {
  const channel = probe({ provider: id, baseUrl: provider.url + path, ...input });
  const { success, models } = await desktop.page.call("channel:fetch-models", channel);
  expect(success).toBe(true);
  expect(models.map((model) => model.id).slice(0, 2)).toEqual(["riziro-small", "riziro-large"]);
  // Listing may take several requests, so the test's own request is found by the count so far.
  const catalogRequests = provider.requests.length;

  const result = await desktop.page.call("channel:test-direct", { ...channel, modelId: "riziro-small" });
  const place = input.runtime === "claude" ? "Claude 端点：" : "";
  expect(result).toEqual({ success: true, message: `${place}模型 riziro-small 生成测试成功` });
  const [catalog, answer] = [provider.requests[0]!, provider.requests[catalogRequests]!];
  // The query is cut off, which leaves the plain paths to compare.
  expect([catalog, answer].flatMap(({ wire, path: where }) => [wire, where.split("?")[0]])).toEqual(asked);
  expect(answer.model).toBe("riziro-small");
  expect(provider.requests.every(({ key }) => key === "right")).toBe(true);
});

test.each([
  ["wrong-key", "API Key 无效", "API Key 无效"],
  [
    "html",
    "拉取模型失败：返回的是网页「欢迎使用网关」，不是 API，请检查服务端点是否完整（多数以 /v1 结尾）",
    /^连接测试失败：返回的是网页/,
  ],
  ["cut", /^拉取模型失败：与 127\.0\.0\.1:\d+ 的连接在回答完成前中断了$/, /^连接测试失败：与 .*中断了$/],
  [
    "redirect",
    /^拉取模型失败：服务端点转到了 http:.*\/v1\/models，为保护密钥没有跟随/,
    /^连接测试失败：服务端点转到了/,
  ],
  ["repeating-catalog", "拉取模型失败：此 OpenAI 模型目录分页协议不受支持", /成功/],
  ["nowhere", /^请求失败 \(404\): 返回的是网页「404 Not Found」，不是 API；请检查服务端点/, /^请求失败 \(404\)/],
])("a provider with the trouble '%s' is described in one sentence", async (order, catalogText, testText) => {
  // The first part of the path tells the provider which trouble to make.
  const baseUrl = `${provider.url}/${order}/v1`;
  const { message, models } = await desktop.page.call("channel:fetch-models", probe({ baseUrl }));
  // A plain string is matched as a pattern too, so it may be just a part of the message.
  expect({ message, models }).toEqual({ message: expect.stringMatching(catalogText) as string, models: [] });
  const result = await desktop.page.call("channel:test-direct", probe({ baseUrl, modelId: "riziro-small" }));
  expect(result.message).toMatch(testText);
  // Shows above all that the redirect was not followed, since following it would have taken the
  // key along.
  expect(elsewhere.requests).toEqual([]);
});

test("silence ends after the time limit, and a key that cannot be sent is named", async () => {
  const { store, http } = desktop.channels;
  // Probes of its own, with 30 ms instead of the usual limit; the message below still says 15
  // seconds because its text is fixed.
  const probes = createChannelProbes({ store, http, timeLimitMs: 30 });
  const silent = probe({ baseUrl: `${provider.url}/silence/v1` });
  const { signal } = new AbortController();
  expect(await probes.test(silent, signal)).toMatchObject({ message: "连接测试超时（15 秒），请重试" });
  expect(await probes.fetchModels(silent, signal)).toMatchObject({
    message: "拉取模型超时（15 秒），请重试",
    models: [],
  });
  // The key is refused when the line is opened, before a request is sent, so the silent provider
  // causes no timeout here.
  const { message } = await probes.test({ ...silent, apiKey: "密钥" }, signal);
  expect(message).toBe("连接测试失败：API Key 含有无法使用的字符，请重新复制");
});

test.each(["anthropic", "google"])("a catalog of %s that repeats its pages ends", async (id) => {
  const channel = probe({ provider: id, baseUrl: `${provider.url}/repeating-catalog` });
  expect(await desktop.page.call("channel:fetch-models", channel)).toMatchObject({
    success: false,
    message: "拉取模型失败：模型目录分页未前进",
  });
  // The first page names a next one, and the second names the same again, which ends the listing.
  expect(provider.requests).toHaveLength(2);
});

test("cancelling ends one request of one window; a closed window ends the rest", async () => {
  const silent = { baseUrl: `${provider.url}/silence/v1` };
  const ask = (page: TestDesktop["page"], requestId: string) =>
    page.call("channel:fetch-models", probe({ ...silent, requestId }));
  // Two windows use the ID "a" at once, to show that an ID counts within its own window.
  const [first, second, other] = [ask(desktop.page, "a"), ask(desktop.page, "b"), ask(desktop.otherPage, "a")];
  // All three must have arrived before anything is cancelled, or the counts of abandoned requests
  // below would prove nothing.
  await expect.poll(() => provider.requests.length).toBe(3);
  const cancelled = { success: false, cancelled: true, message: "请求已取消", models: [] };

  await desktop.page.call("channel:cancel-request", "a");
  // An ID that nobody uses is passed over without an error.
  await desktop.page.call("channel:cancel-request", "unknown");
  expect(await first).toEqual(cancelled);
  await expect.poll(() => provider.requests.filter(({ isAbandoned }) => isAbandoned).length).toBe(1);

  await desktop.closeWindow();
  // Request "b" joins "a" as abandoned, while the other window's request goes on until it is
  // cancelled below.
  await expect.poll(() => provider.requests.filter(({ isAbandoned }) => isAbandoned).length).toBe(2);
  // Its window is gone, so its answer is not awaited.
  void second;
  await desktop.otherPage.call("channel:cancel-request", "a");
  expect(await other).toEqual(cancelled);
});

test("a saved channel is tested with its key, which goes to its address only and is never seen again", async () => {
  const { id, apiKey, hasApiKey } = await create();
  // The page learns that there is a key, but not the key itself.
  expect({ apiKey, hasApiKey }).toEqual({ apiKey: "", hasApiKey: true });
  const saved = probe({ apiKey: "", channelId: id });
  expect(await desktop.page.call("channel:test-direct", saved)).toEqual({
    success: true,
    message: "模型目录可达（未验证模型生成）",
  });
  expect(await desktop.page.call("channel:fetch-models", saved)).toMatchObject({ success: true });
  expect(provider.requests.map(({ key }) => key)).toEqual(["right", "right"]);

  const moved = { ...saved, baseUrl: `${elsewhere.url}/v1` };
  // The second input also changes provider and runtime, so the refusal is checked on the way to an
  // agent's address too.
  for (const input of [moved, { ...moved, runtime: "claude" as const, provider: "custom" }]) {
    const refused = await desktop.page.call("channel:test-direct", input);
    expect(refused).toEqual({ success: false, message: "服务端点与已保存的不同，请重新填写 API Key 后再试" });
  }
  expect(elsewhere.requests).toEqual([]);
  // A key typed anew may go to the new address. This is the one request that `elsewhere` is
  // expected to have at the end.
  expect(await desktop.page.call("channel:test-direct", { ...moved, apiKey: KEY })).toMatchObject({ success: true });

  // Providers repeat keys in their refusals, redirects point elsewhere, connections break in the middle.
  for (const order of ["wrong-key", "redirect", "cut"]) {
    const baseUrl = `${provider.url}/${order}`;
    for (const kind of ["anthropic", "google", "openai"]) {
      // The saved address moves along, as the stored key would otherwise be held back and the
      // trouble never reached. Three troubles, three providers and two inputs make 18 failing
      // tests.
      await desktop.page.call("channel:update", id, { baseUrl, name: order });
      const catalog = probe({ provider: kind, baseUrl, apiKey: "", channelId: id });
      for (const input of [{ ...catalog, modelId: "riziro-small" }, catalog]) {
        expect((await desktop.page.call("channel:test-direct", input)).success).toBe(false);
      }
    }
  }
  await desktop.page.call("channel:list");
  expect(elsewhere.requests).toHaveLength(1);
  const said = desktop.everythingSaid();
  // Proves that the record has content; with an empty one the checks below would pass without
  // meaning.
  expect(said).toContain("我的渠道");
  // Looks for the key plain, encoded and in part, since a cut or escaped copy would be a leak as
  // well.
  for (const form of [KEY, encodeURIComponent(KEY), "0123456789abcdef"]) expect(said).not.toContain(form);
});

test("a channel on its way to a service without keys can ask that service, and its key stays behind", async () => {
  const { id } = await create();
  // The address differs from the saved one and no key is typed, yet this is not refused, because
  // Ollama can do without a key and none is sent.
  const moved = probe({ provider: "ollama", baseUrl: elsewhere.url, apiKey: "", channelId: id });
  expect(await desktop.page.call("channel:fetch-models", moved)).toMatchObject({ success: true });
  expect(elsewhere.requests).toHaveLength(1);
  expect(elsewhere.requests[0]!.key).not.toBe("right");
});
