/*
 * Pins down how a channel's provider, address and chosen API lead to the protocol it speaks, to
 * the address of its list of models and to whether Chat can switch thinking. Tables of cases cover
 * the single decisions. A last test runs through the whole provider directory, so a newly added
 * provider is checked without a case of its own.
 */
import { expect, test } from "vitest";
import { PROVIDER_DIRECTORY, type ProviderId } from "../providers";
import {
  chatProtocolOf,
  hasThinkingSwitch,
  resolveModelListUrl,
  resolveProviderProtocol,
  type ChannelApiProtocol,
} from "./channel-protocol";
import { PROTOCOLS, type WireProtocol } from "./table";

// The rows come in contrasting pairs. A chosen API beats the provider's default, and a blank
// address counts as none. The host is compared as a whole and without regard to case:
// "API.deepseek.com" is recognised, "api.deepseek.com.example" is not. An ending such as
// "/responses" decides for "custom" and "openai" but not for "zhipu". "constructor" stands for an
// unknown provider whose name every plain object inherits.
test.each<[provider: string, baseUrl: string, apiProtocol: ChannelApiProtocol | undefined, protocol: WireProtocol]>([
  ["xai", "https://api.x.ai/v1", undefined, "openai-responses"],
  ["xai", "https://api.x.ai/v1", "responses", "openai-responses"],
  ["xai", "https://api.x.ai/v1", "chat-completions", "openai-completions"],
  ["ollama", "http://127.0.0.1:11434", undefined, "anthropic-messages"],
  ["ollama", "http://127.0.0.1:11434/v1/", undefined, "openai-completions"],
  ["deepseek", " ", undefined, "anthropic-messages"],
  ["deepseek", "https://API.deepseek.com/v1", undefined, "anthropic-messages"],
  ["deepseek", "https://gateway.example/deepseek/anthropic", undefined, "anthropic-messages"],
  ["deepseek", "https://gateway.example/v1", undefined, "openai-completions"],
  ["deepseek", "https://api.deepseek.com.example/v1", undefined, "openai-completions"],
  ["custom", "https://gateway.example/v1/responses/", undefined, "openai-responses"],
  ["openai", "https://gateway.example/v1/responses", undefined, "openai-responses"],
  ["zhipu", "https://gateway.example/v1/responses", undefined, "openai-completions"],
  ["custom", "https://api.anthropic.com/v1", undefined, "anthropic-messages"],
  ["custom", "https://api.anthropic.com/v1/chat/completions", undefined, "openai-completions"],
  ["openai", "https://generativelanguage.googleapis.com", undefined, "google-generative-ai"],
  ["openai", "https://generativelanguage.googleapis.com/v1beta/openai/", undefined, "openai-completions"],
  ["custom", "https://api.mistral.ai/v1", undefined, "mistral-conversations"],
  ["qwen", "", undefined, "openai-completions"],
  ["openai-codex", "https://gateway.example/anthropic", undefined, "openai-responses"],
  ["kimi-api", "https://gateway.example/v1/chat/completions", undefined, "anthropic-messages"],
  ["constructor", "", undefined, "openai-completions"],
])("%s at '%s' (%s) speaks %s", (provider, baseUrl, apiProtocol, protocol) => {
  expect(resolveProviderProtocol(provider, baseUrl, apiProtocol)).toBe(protocol);
});

// The last step of a chat address gives way to "models", and an existing "/v1" is not doubled.
// "/anthropic" is dropped on one known host but kept on a gateway, and an empty address stays
// empty.
test.each([
  ["anthropic", "https://api.anthropic.com", "https://api.anthropic.com/v1/models"],
  ["anthropic-compatible", "https://gateway.example/v1/messages", "https://gateway.example/v1/models"],
  ["openai", "https://api.openai.com/v1/responses", "https://api.openai.com/v1/models"],
  ["custom", "https://gateway.example", "https://gateway.example/v1/models"],
  ["custom", "https://api.anthropic.com/v1", "https://api.anthropic.com/v1/models"],
  [
    "google",
    "https://generativelanguage.googleapis.com/v1beta",
    "https://generativelanguage.googleapis.com/v1beta/models",
  ],
  ["ollama", "http://127.0.0.1:11434/v1", "http://127.0.0.1:11434/api/tags"],
  ["kimi-api", "https://api.moonshot.cn/anthropic", "https://api.moonshot.cn/v1/models"],
  ["kimi-api", "https://gateway.example/anthropic", "https://gateway.example/anthropic/v1/models"],
  ["custom", "", ""],
])("the models of %s at '%s'", (provider, address, url) => {
  expect(resolveModelListUrl(provider, address)).toBe(url);
});

// Neither provider nor model decides alone: "custom" has the switch at one address and lacks it at
// another, and of two qwen3 models at the same address only one has it.
test.each<[ProviderId, string, string, boolean]>([
  ["anthropic", "https://api.anthropic.com", "claude-opus-5", true],
  ["kimi-api", "https://api.moonshot.cn/anthropic", "kimi-k2", false],
  ["deepseek", "https://api.deepseek.com", "deepseek-v4-pro", false],
  ["custom", "https://gateway.example/v1", "qwen", false],
  ["qwen", "https://dashscope.aliyuncs.com/compatible-mode/v1", "qwen3-32b", true],
  ["custom", "https://dashscope.aliyuncs.com/compatible-mode/v1", "qwen-plus", true],
  ["qwen", "https://dashscope.aliyuncs.com/compatible-mode/v1", "qwen3-235b-a22b-thinking-2507", false],
  ["xai", "https://api.x.ai/v1", "grok-5", true],
  ["google", "https://generativelanguage.googleapis.com", "gemini-3", true],
])("Chat can switch the thinking of %s at %s with %s: %s", (provider, baseUrl, modelId, expected) => {
  expect(hasThinkingSwitch(chatProtocolOf(provider, baseUrl, undefined), modelId)).toBe(expected);
});

test("the default address of every provider is completed at its end", () => {
  for (const [id, { baseUrl }] of Object.entries(PROVIDER_DIRECTORY)) {
    const { protocol } = chatProtocolOf(id as ProviderId, baseUrl, undefined);
    // Keeps just what chatUrl has appended, so it relies on the result beginning with the
    // unchanged base address.
    const path = PROTOCOLS[protocol].chatUrl(baseUrl, id).slice(baseUrl.length);
    // Catches a version added to an address that already ends in one, such as "/v1/v1/messages".
    // Providers without a default address are passed over.
    if (baseUrl) expect(baseUrl + path, id).not.toMatch(/\/v\d+\/v\d+/);
    // The second form keeps "{model}" as a placeholder and is left open after the colon, while the
    // others must end with the named step.
    if (baseUrl)
      expect(path, id).toMatch(/^(?:\/v1)?\/(?:messages|chat\/completions|responses)$|^\/v1beta\/models\/\{model\}:/);
  }
});
