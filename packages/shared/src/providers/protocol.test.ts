import { expect, test } from "vitest";
import type { WireProtocol } from "./capabilities";
import { resolveAgentTransport, resolveProviderProtocol, type ChannelApiProtocol } from "./protocol";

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

test("agents without a provider speak Anthropic's protocol", () => {
  expect(resolveAgentTransport()).toBe("anthropic-messages");
});
