/** The smallest request that proves that a model answers, in each protocol. */
import { isRecord } from "@riziro/shared";
import type { ChannelTestResult } from "@riziro/shared/messages";
import {
  outputLimitField,
  resolveChatCompletionsUrl,
  resolveGeminiUrl,
  resolveMessagesEndpoint,
  resolveResponsesUrl,
} from "@riziro/shared/providers";
import { hasQwenSwitch } from "@riziro/shared/reasoning";
import type { ProviderLine } from "./provider-line";
import { readJson, type JsonRecord } from "./read-json";
import { describeRefusal, isRefusal } from "./refusals";
import type { ProbeProtocol, ProbeTarget } from "./target";

interface SmallRequest {
  url(target: ProbeTarget, model: string): string;
  body(model: string, target: ProbeTarget): object;
  isAnswer(answer: JsonRecord): boolean;
}

const messages = [{ role: "user", content: "hi" }];

const smallRequests: Readonly<Record<ProbeProtocol, SmallRequest>> = {
  "anthropic-messages": {
    url: ({ baseUrl, mode }) => resolveMessagesEndpoint(baseUrl, mode),
    body: (model) => ({ model, max_tokens: 1, messages }),
    isAnswer: ({ type, content }) => type === "message" && Array.isArray(content),
  },
  "openai-completions": {
    url: ({ baseUrl, provider }) => resolveChatCompletionsUrl(baseUrl, provider),
    body(model, { baseUrl, provider }) {
      const limit = outputLimitField(baseUrl, model);
      // Models that think have said nothing yet after one token, and that may count as a failure.
      const tokens = limit === "max_tokens" ? 1 : 1024;
      const isQwen = hasQwenSwitch(provider, baseUrl, model);
      return { model, messages, [limit]: tokens, ...(isQwen && { enable_thinking: false }) };
    },
    isAnswer: ({ choices }) => Array.isArray(choices) && isRecord(choices[0]) && isRecord(choices[0]["message"]),
  },
  "openai-responses": {
    url: ({ baseUrl }) => resolveResponsesUrl(baseUrl),
    body: (model) => ({ model, input: "hi", max_output_tokens: 16 }),
    isAnswer: ({ object, output }) => object === "response" || Array.isArray(output),
  },
  "google-generative-ai": {
    url: ({ baseUrl }, model) => resolveGeminiUrl(baseUrl, model, "generateContent"),
    body: () => ({ contents: [{ parts: [{ text: "hi" }] }], generationConfig: { maxOutputTokens: 1 } }),
    isAnswer: ({ candidates }) => Array.isArray(candidates),
  },
};

export async function testModel(line: ProviderLine, model: string): Promise<ChannelTestResult> {
  const { url, body, isAnswer } = smallRequests[line.target.protocol];
  const answer = await line.ask(url(line.target, model), body(model, line.target));
  if (isRefusal(answer)) return { success: false, message: describeRefusal(line.target, answer, "test") };
  if (!isAnswer(readJson(answer))) throw new Error("供应商的回答不是所选协议的格式，请检查供应商类型和服务端点");
  return { success: true, message: `模型 ${model} 生成测试成功` };
}
