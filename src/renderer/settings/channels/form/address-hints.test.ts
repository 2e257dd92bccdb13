/*
 * Pins down the texts that tell a user where requests for a typed address will go. Tables run
 * addresses through the scope, Chat, agent and mismatch hints, and single tests cover the protocol
 * argument. Most expectations are whole strings, so a changed wording fails here as well as a
 * changed rule.
 */
import { expect, test } from "vitest";
import {
  describeAddressScope,
  describeAgentEndpoint,
  describeChatEndpoint,
  describeEndpointMismatch,
  describeServiceEndpoint,
} from "./address-hints";

test.each([
  ["http://localhost:8080", "仅本机访问"],
  ["http://[::1]:11434", "仅本机访问"],
  ["http://172.20.0.5/v1", "请求将发送到局域网设备"],
  ["http://nas.local", "请求将发送到局域网设备"],
  ["http://172.32.0.5", "请求将发送到远程服务，请确认网络与隐私设置"],
  ["api.example.com", "无法识别地址范围，请填写有效 URL"],
  ["localhost:11434", "无法识别地址范围，请填写有效 URL"],
  ["htps://api.example.com", "无法识别地址范围，请填写有效 URL"],
])("requests to %s: %s", (address, scope) => expect(describeAddressScope(address)).toBe(scope));

test.each([
  ["ollama", "http://127.0.0.1:11434/v1/", "http://127.0.0.1:11434/v1/chat/completions（Agent: /v1/messages）"],
  ["local", "http://127.0.0.1:1234", "http://127.0.0.1:1234/v1/chat/completions（Chat / Pi 同端点）"],
  [
    "custom",
    "https://api.anthropic.com",
    "https://api.anthropic.com/v1/messages；官方 Anthropic 端点，按 Messages 协议请求",
  ],
  ["custom", "https://a.cn", "https://a.cn/v1/chat/completions；已按协议根地址补全 /chat/completions"],
  [
    "custom",
    "https://a.cn/v1/chat/completions",
    "https://a.cn/v1/chat/completions；按原地址请求，请确认它是完整请求端点",
  ],
  ["kimi-api", "https://a.cn/v1", "https://a.cn/v1/messages"],
  ["openai-responses", "https://a.cn/v1", "https://a.cn/v1/responses"],
  ["google", "https://a.cn/v1beta", "https://a.cn/v1beta/models/{model}:streamGenerateContent?alt=sse"],
  ["zhipu", "https://a.cn/v4/", "https://a.cn/v4/chat/completions"],
  [
    "deepseek",
    "https://api.deepseek.com",
    "Chat：https://api.deepseek.com/chat/completions；Agent：https://api.deepseek.com/anthropic（Anthropic）",
  ],
  ["deepseek", "https://a.cn/v1", "Chat：https://a.cn/v1/chat/completions；Agent：https://a.cn/v1（OpenAI 兼容）"],
])("Chat of %s at %s", (provider, address, hint) => expect(describeChatEndpoint(address, provider)).toBe(hint));

// An empty address gives an empty hint, not an error. The path is completed only when it is
// missing, and a query string is refused even behind a full endpoint.
test.each([
  ["", ""],
  ["https://a.cn", "https://a.cn/v1/messages；已按协议根地址补全 /v1/messages"],
  ["https://a.cn/v1/messages", "https://a.cn/v1/messages；按原地址请求，请确认它是完整请求端点"],
  ["https://a.cn/v1/messages?key=1", "Agent 端点不能带查询参数"],
])("agents at %s", (address, hint) => expect(describeAgentEndpoint(address)).toBe(hint));

// The third column is a piece of the warning, and an empty one means that the address suits the
// provider.
test.each([
  ["anthropic-compatible", "https://a.cn/v1", "以 /v1/messages 结尾"],
  ["anthropic-compatible", "https://a.cn/v1/messages", ""],
  ["ollama", "http://a.cn/v1/messages", "Ollama 只填服务根地址"],
  ["google", "https://a.cn/v1/messages/x", "Gemini 渠道应填协议根地址"],
  ["openai", "https://a.cn/v1/messages", "请改用「Anthropic 兼容格式」"],
  ["deepseek", "https://a.cn/v1/responses", "请改用「OpenAI Responses 格式」渠道"],
  ["xai", "https://a.cn/v1/responses", ""],
  ["xai", "https://a.cn/v1/chat/completions", "此渠道使用 Responses 协议"],
  ["custom", "", ""],
])("%s does not suit %s", (provider, address, warning) => {
  const text = describeEndpointMismatch(address, provider);
  // Every string contains "", so without this branch the rows that expect silence would pass on
  // any text.
  if (warning) expect(text).toContain(warning);
  else expect(text).toBe("");
});

test("the choice of xAI's protocol turns its warnings round", () => {
  // Without the third argument the table above has xai warn at /chat/completions and accept
  // /responses; with "chat-completions" it is the other way round.
  const warn = (path: string) => describeEndpointMismatch(`https://a.cn/v1${path}`, "xai", "chat-completions");
  expect(warn("/responses")).toContain("当前选择 Chat Completions 协议");
  expect(warn("/chat/completions")).toBe("");
});

test("an endpoint of the newer protocol is called as it stands", () => {
  for (const provider of ["openai", "custom"]) {
    // Anchored at the start only: the address must come first and unchanged, and more text may
    // follow the matched part.
    expect(describeServiceEndpoint("https://a.cn/v1/responses", provider, "responses")).toMatch(
      /^https:\/\/a\.cn\/v1\/responses；检测到 Responses 端点，将按 Responses 协议请求/,
    );
  }
});

test("a relay's address draws a warning only where it cannot be completed", () => {
  const describe = (path: string) =>
    describeServiceEndpoint(`https://a.cn${path}`, "anthropic-compatible", "responses");
  // The root and "/v1/" lead to the same endpoint, so neither a doubled /v1 nor a doubled slash
  // may appear.
  expect(["", "/v1/"].map(describe)).toEqual(["https://a.cn/v1/messages", "https://a.cn/v1/messages"]);
  // This path already names another protocol's endpoint, so nothing is appended and the user is
  // told which ending is needed.
  expect(describe("/v1/chat/completions")).toContain("以 /v1/messages 结尾");
});
