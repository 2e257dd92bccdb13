import { expect, test } from "vitest";
import { describeAddressFault } from "./address";
import { resolveAgentEndpoint } from "./agent-endpoint";
import {
  resolveChatCompletionsUrl,
  resolveGeminiUrl,
  resolveMessagesEndpoint,
  resolveResponsesUrl,
} from "./request-addresses";

test.each<[provider: string, address: string, url: string]>([
  ["openai", "https://api.openai.com/v1", "https://api.openai.com/v1/chat/completions"],
  ["openai", " https://api.openai.com/v1// ", "https://api.openai.com/v1/chat/completions"],
  ["openai", "https://api.openai.com/v1/chat/completions/", "https://api.openai.com/v1/chat/completions"],
  ["openai", "https://gateway.example/V1/Chat/Completions", "https://gateway.example/V1/Chat/Completions"],
  ["openai", "https://gateway.example/v1?version=2", "https://gateway.example/v1/chat/completions?version=2"],
  ["deepseek", "https://api.deepseek.com", "https://api.deepseek.com/chat/completions"],
  ["ollama", "http://127.0.0.1:11434", "http://127.0.0.1:11434/v1/chat/completions"],
  ["ollama", "http://127.0.0.1:11434/v1/", "http://127.0.0.1:11434/v1/chat/completions"],
  ["ollama", "http://[::1]:11434/v1/chat/completions", "http://[::1]:11434/v1/chat/completions"],
  ["local", "http://localhost:1234", "http://localhost:1234/v1/chat/completions"],
  ["local", "http://[::1]:1234/v1", "http://[::1]:1234/v1/chat/completions"],
  ["local", "http://localhost:8080/engines/llama", "http://localhost:8080/engines/llama/chat/completions"],
  ["custom", "https://gateway.example", "https://gateway.example/v1/chat/completions"],
  ["custom", "https://gateway.example/", "https://gateway.example/v1/chat/completions"],
  ["custom", "https://gateway.example/api/v3", "https://gateway.example/api/v3/chat/completions"],
  ["custom", "https://gateway.example/proxy/openai", "https://gateway.example/proxy/openai"],
  ["openai", "  ", ""],
  ["ollama", "", ""],
  ["local", "", ""],
  ["custom", "/", ""],
])("Chat Completions of %s at '%s'", (provider, address, url) => {
  expect(resolveChatCompletionsUrl(address, provider)).toBe(url);
});

test.each([
  ["https://api.anthropic.com", "https://api.anthropic.com/v1/messages"],
  ["https://api.kimi.com/coding/v1/", "https://api.kimi.com/coding/v1/messages"],
  ["https://open.bigmodel.cn/api/anthropic", "https://open.bigmodel.cn/api/anthropic/v1/messages"],
  ["https://gateway.example/v1/messages", "https://gateway.example/v1/messages"],
  ["", ""],
])("Messages at '%s', for Chat and for agents", (address, url) => {
  expect(resolveMessagesEndpoint(address)).toBe(url);
  expect(resolveMessagesEndpoint(address, "agent")).toBe(url);
});

test.each([
  ["api.anthropic.com", "http://"],
  ["https://gateway.example/v1/chat/completions", "OpenAI"],
  ["https://gateway.example/v1?key=1", "查询参数"],
])("%s is no address for agents", (address, reason) => {
  expect(() => resolveMessagesEndpoint(address, "agent")).toThrow(reason);
});

test.each([
  ["https://api.x.ai/v1", "https://api.x.ai/v1/responses"],
  ["https://api.x.ai/v1/responses/", "https://api.x.ai/v1/responses"],
  ["https://api.x.ai/v1/chat/completions", "https://api.x.ai/v1/responses"],
  [" ", ""],
])("Responses at '%s'", (address, url) => {
  expect(resolveResponsesUrl(address)).toBe(url);
});

test.each([
  "https://generativelanguage.googleapis.com",
  "https://generativelanguage.googleapis.com/v1beta/",
  "https://generativelanguage.googleapis.com/v1beta/models/gemini-4-argon:generateContent?key=k",
  "https://generativelanguage.googleapis.com/v1beta/openai",
])("Gemini at %s", (address) => {
  expect(resolveGeminiUrl(address, "models/gemini-4-argon", "streamGenerateContent?alt=sse")).toBe(
    "https://generativelanguage.googleapis.com/v1beta/models/gemini-4-argon:streamGenerateContent?alt=sse",
  );
});

const deepSeekAgents = "https://api.deepseek.com/anthropic";

test.each<[provider: string, baseUrl: string, agentBaseUrl: string, endpoint: string | null]>([
  ["anthropic", "", "", "https://api.anthropic.com"],
  ["anthropic", "https://gateway.example/", "", "https://gateway.example"],
  ["kimi-coding", "https://api.kimi.com/coding/v1/", "", "https://api.kimi.com/coding"],
  ["kimi-coding", "https://gateway.example/kimi", "", "https://gateway.example/kimi"],
  ["kimi-coding", "https://gateway.example/kimi", " https://agents.example ", "https://agents.example"],
  ["ollama", "http://localhost:11434/v1/", "", "http://localhost:11434"],
  ["ollama", "http://localhost:11434/v1/chat/completions", "", "http://localhost:11434"],
  ["ollama", " ", "", null],
  ["anthropic-compatible", "", "", null],
  ["anthropic-compatible", "https://gateway.example/v1/messages/", "", "https://gateway.example/v1/messages"],
  ["custom", "https://gateway.example/v1", "", "https://gateway.example/v1"],
  ["custom", "", "", null],
  ["openai", "https://api.openai.com/v1", "", null],
  ["openai", "https://api.openai.com/v1", "https://agents.example", "https://agents.example"],
  ["deepseek", "", "", deepSeekAgents],
  ["deepseek", "https://api.deepseek.com/v1", "", deepSeekAgents],
  ["deepseek", "https://api.deepseek.com/anthropic/", "", deepSeekAgents],
  ["deepseek", "https://gateway.example/v1", "", "https://gateway.example/v1"],
  ["deepseek", "https://gateway.example/v1", `${deepSeekAgents}/`, "https://gateway.example/v1"],
  ["deepseek", "https://gateway.example/v1", "https://agents.example/ds/", "https://agents.example/ds/"],
])("agents of %s with '%s' and '%s'", (provider, baseUrl, agentBaseUrl, endpoint) => {
  expect(resolveAgentEndpoint(provider, baseUrl, agentBaseUrl)).toBe(endpoint);
});

test.each<[address: string, reason: RegExp | null]>([
  ["https://api.openai.com/v1", null],
  ["http://127.0.0.1:11434", null],
  ["http://[fe80::1]:11434/v1", null],
  ["HTTPS://网关.example/v1", null],
  ["", /请填写/],
  ["api.openai.com/v1", /http:\/\//],
  ["ftp://api.openai.com", /http:\/\//],
  ["javascript:alert(1)", /http:\/\//],
  ["https://", /有效/],
  ["https:///v1", /有效/],
  ["http://::1:11434", /有效/],
  ["http://localhost:70000", /有效/],
  ["https://api.openai.com /v1", /有效/],
  ["https://api.openai.com\\@elsewhere.example", /有效/],
  ["https://user:secret@api.openai.com", /^(?!.*secret).*用户名/],
])("whether a request can go to '%s'", (address, reason) => {
  const fault = describeAddressFault(address);
  if (reason) expect(fault).toMatch(reason);
  else expect(fault).toBeNull();
});
