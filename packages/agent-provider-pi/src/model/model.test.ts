/*
 * Follows a channel and a model id into the library's entry, and a reasoning level into the body
 * of a request. The entry is read straight from describeModel, without a turn. Levels go through a
 * whole turn on a bench whose provider keeps its requests, so what the library writes itself is
 * tested along with encodeReasoning. Mistral's spelling and the offered levels are checked by
 * direct calls.
 */
import { expect, it } from "vitest";
import { openBench } from "../test-bench";
import { describeModel } from "./describe-model";
import { encodeReasoning, resolvePiThinkingCapability } from "./reasoning";

// "m[1M]" loses its marker, and because the id then differs from what was asked, its window is
// raised to a million. An empty id becomes "default". gpt-4o can have `reasoning: false` from a
// catalog entry alone, as canThink answers true for unknown models; "m" at Mistral's address has
// it from the list of effort models instead.
it.each([
  [
    "anthropic",
    "https://a.test/v1/messages",
    "m[1M]",
    { id: "m", baseUrl: "https://a.test", contextWindow: 1_000_000 },
  ],
  ["anthropic", "https://a.test", "", { id: "default", contextWindow: 200_000 }],
  ["ollama", "http://localhost:11434", "m", { api: "anthropic-messages", baseUrl: "http://localhost:11434" }],
  ["ollama", "http://localhost:11434/v1/", "m", { api: "openai-completions", baseUrl: "http://localhost:11434/v1" }],
  ["local", "http://localhost:1234", "m-32k", { baseUrl: "http://localhost:1234/v1", contextWindow: 32_768 }],
  ["google", "https://g.test/v1beta/models", "m", { baseUrl: "https://g.test/v1beta" }],
  ["custom", "https://api.mistral.ai/v1", "m", { baseUrl: "https://api.mistral.ai", reasoning: false }],
  ["custom", "https://c.test/v1/chat/completions", "m", { compat: { supportsLongCacheRetention: false } }],
  [
    "custom",
    "https://api.openai.com/v1",
    "m",
    { compat: expect.not.objectContaining({ supportsStore: false }) as object },
  ],
  ["custom", "https://c.test/v1", "gpt-4o", { contextWindow: 128_000, reasoning: false }],
  [
    "custom",
    "https://openrouter.ai/api/v1",
    "anthropic/claude-opus-5",
    { compat: { cacheControlFormat: "anthropic", maxTokensField: "max_tokens" } },
  ],
  ["custom", "https://relay.test/v1", "gpt-6-sol", { compat: { maxTokensField: "max_completion_tokens" } }],
  [
    "qwen",
    "https://dashscope.aliyuncs.com/compatible-mode/v1",
    "qwen3-32b",
    { compat: { thinkingFormat: "qwen", supportsReasoningEffort: false } },
  ],
  [
    "anthropic-compatible",
    "https://relay.test",
    "claude-opus-5-5",
    { compat: expect.not.objectContaining({ supportsMidConvoEffort: true }) as object },
  ],
])("describes %s at %s with %j", async (provider, baseUrl, model, expected) => {
  // Compares just the named fields, so a row that wants a field absent has to say so with
  // `expect.not.objectContaining`.
  expect((await describeModel({ model, credentials: { provider, baseUrl } })).entry).toMatchObject(expected);
});

it("refuses a channel without an address", async () => {
  // A single space, so the refusal rests on normalizeAddress leaving nothing of it.
  const credentials = { provider: "custom", baseUrl: " " };
  await expect(describeModel({ model: "m", credentials })).rejects.toThrow("渠道 custom 缺少 Base URL");
});

// With no level chosen, gpt-5.2 gets the usual effort, "high", while an unknown model falls to
// "off" and is told nothing. For chat completions encodeReasoning changes nothing: the library
// writes `reasoning_effort` by the entry's compat.
it.each([
  [
    "deepseek",
    "/anthropic",
    "deepseek-v4-pro",
    "max",
    { thinking: { type: "enabled" }, output_config: { effort: "max" } },
  ],
  ["deepseek", "/anthropic", "deepseek-v4-pro", "off", { thinking: { type: "disabled" } }],
  ["anthropic", "", "claude-opus-4-6", "low", { thinking: { type: "adaptive" }, output_config: { effort: "low" } }],
  ["openai-responses", "/v1", "gpt-5.2", "xhigh", { reasoning: { effort: "xhigh" } }],
  ["custom", "/v1", "gpt-5.2", "low", { reasoning_effort: "low" }],
  ["custom", "/v1", "gpt-5.2", undefined, { reasoning_effort: "high" }],
  ["custom", "/v1", "never-heard-of", undefined, expect.not.objectContaining({ reasoning_effort: "high" }) as object],
])("tells %s%s that %s shall think %s", async (provider, suffix, model, reasoningLevel, body) => {
  const bench = await openBench({ provider, suffix, model });
  await bench.turn("你好", { reasoningLevel });
  expect(bench.provider.requests[0]?.body).toMatchObject(body);
});

it("switches Mistral's thinking in the spelling of the request", () => {
  const encoding = { kind: "provider-toggle", effortMap: { high: "high" } } as const;
  // The spelling follows the other keys: one with an underscore makes it `reasoning_effort`. "off"
  // returns before the effort map is asked, so the map needs no entry for it.
  const encode = (body: object, level: "off" | "high") =>
    encodeReasoning(body, "mistral-conversations", { level, encoding });
  expect(encode({ promptMode: "reasoning" }, "high")).toEqual({ reasoningEffort: "high" });
  expect(encode({ prompt_mode: "reasoning" }, "high")).toEqual({ reasoning_effort: "high" });
  expect(encode({ model: "m", reasoningEffort: "high" }, "off")).toEqual({ model: "m" });
});

it("signs in to a programmer's subscription as Riziro, with a bearer token alone", async () => {
  const bench = await openBench({ provider: "kimi-coding" });
  await bench.turn("你好");
  // For Anthropic's protocol the connection sets `x-api-key` to null to remove the library's own
  // header, so its presence is tested, not its value.
  const { key, headers } = bench.provider.requests[0]!;
  expect([key, headers["user-agent"], "x-api-key" in headers]).toEqual(["right", "Riziro/1.2.3", false]);
});

it("offers the levels of a model that thinks, and none for others", async () => {
  // The marker has to be cut off before the lookup, or the id would match no profile.
  expect(await resolvePiThinkingCapability("anthropic", "claude-opus-4-6[1m]")).toMatchObject({ source: "profile" });
  expect(await resolvePiThinkingCapability("openai", "gpt-4o")).toBeNull();
  expect(await resolvePiThinkingCapability("custom", "never-heard-of")).toBeNull();
});
