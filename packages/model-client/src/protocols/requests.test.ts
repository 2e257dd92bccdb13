/*
 * Checks what is really sent for given providers, addresses and models, and how thoughts from
 * earlier replies travel. Each case goes through chooseProtocol, so the choice of adapter and the
 * forming of the body are tested together. No request leaves the machine.
 */
import { expect, test } from "vitest";
import { chooseProtocol, type ModelRequest } from ".";

/**
 * Forms the body for a one-message conversation; others is spread last, so a case can replace any
 * of the defaults.
 */
const ask = (provider: string, baseUrl: string, modelId: string, others: Partial<ModelRequest> = {}) => {
  const { adapter, provider: habits } = chooseProtocol(provider, baseUrl, undefined);
  const request = adapter.formRequest({
    provider: habits,
    baseUrl,
    modelId,
    apiKey: "k",
    messages: [{ role: "user", content: "长文档", images: [] }],
    thinkingEnabled: false,
    tools: [],
    steps: [],
    ...others,
  });
  return request.body;
};

const DASHSCOPE = "https://dashscope.aliyuncs.com/compatible-mode/v1";
/**
 * What the message looks like once it is marked for the cache: the bare string has become a list
 * with one text part.
 */
const marked = [{ role: "user", content: [{ type: "text", text: "长文档", cache_control: { type: "ephemeral" } }] }];

// The last two cases share their address and differ in the model alone: the Claude model gets the
// mark, the other keeps its bare string. No case sets a limit, so each max_tokens expected here
// has to come from what is known about the model.
test.each<[string, string, string, Partial<ModelRequest>, object]>([
  ["qwen", DASHSCOPE, "qwen3-32b", {}, { enable_thinking: false }],
  ["custom", DASHSCOPE, "qwen-plus", { thinkingEnabled: true }, { enable_thinking: true }],
  ["minimax", "https://api.minimaxi.com/anthropic", "MiniMax-M3", {}, { max_tokens: 131_072 }],
  ["anthropic", "https://api.anthropic.com", "claude-3-haiku", {}, { max_tokens: 4096, messages: marked }],
  ["custom", "https://openrouter.ai/api/v1", "anthropic/claude-opus-5", {}, { messages: marked }],
  ["custom", "https://openrouter.ai/api/v1", "z-ai/glm-5.2", {}, { messages: [{ role: "user", content: "长文档" }] }],
])("what %s at %s is sent for %s (%j)", (provider, baseUrl, modelId, others, body) => {
  // Compares only the fields that a case names; lists inside them must still match in length.
  expect(ask(provider, baseUrl, modelId, others)).toMatchObject(body);
});

test("earlier replies keep their thoughts", () => {
  const said = { role: "assistant", content: "好", reasoning: "想", images: [] } as const;
  const messages = [{ role: "assistant", content: "好", reasoning_content: "想" }];
  expect(ask("custom", "https://a.test/v1", "m", { messages: [said] })).toMatchObject({ messages });
});

test("a model whose name a service leaves empty is called by its id", () =>
  expect(
    chooseProtocol("custom", "https://a.test/v1", undefined).adapter.catalog.readModel({ id: "m", name: "" }),
  ).toEqual({
    id: "m",
    name: "m",
  }));

// The field that the thoughts came in decides where they go. Without one they must not be sent at
// all, which the third expectation proves by looking for the word anywhere in the body.
test("thoughts between calls go back to where they came from", () => {
  const step = { content: "", reasoning: "想", thinkingBlocks: [], toolCalls: [], endReason: "complete", results: [] };
  const sent = (reasoningField?: string) =>
    JSON.stringify(
      ask("custom", "https://a.test/v1", "m", {
        steps: [{ ...step, reasoningField } as ModelRequest["steps"][number]],
      }),
    );
  expect([sent("reasoning_content"), sent("reasoning"), sent()]).toEqual([
    expect.stringContaining('"reasoning_content":"想"'),
    expect.stringContaining('"reasoning":"想"'),
    expect.not.stringContaining("想"),
  ]);
});
