/*
 * Sends one test request to a model and counts it as working only when the answer has the form of
 * the target's protocol.
 */
import { protocolAdapters } from "@riziro/model-client";
import type { ChannelTestResult } from "@riziro/shared/messages";
import { resolveMessagesEndpoint } from "@riziro/shared/providers";
import type { ProviderLine } from "./provider-line";
import { readJson } from "./read-json";
import { describeRefusal, isRefusal } from "./refusals";

export async function testModel(line: ProviderLine, modelId: string): Promise<ChannelTestResult> {
  const { provider, protocol, mode, baseUrl } = line.target;
  const adapter = protocolAdapters[protocol];
  const address = mode === "agent" ? resolveMessagesEndpoint(baseUrl, mode) : baseUrl;
  // Only the address and the body are used from here; the line puts the real key on the request,
  // so none is given.
  const { url, body } = adapter.formTest({ provider, baseUrl: address, modelId, apiKey: "" });
  const answer = await line.ask(url, body);
  if (isRefusal(answer)) return { success: false, message: describeRefusal(line.target, answer, "test") };
  if (!adapter.isAnswer(readJson(answer))) {
    // Thrown rather than returned, so the caller adds its own prefix.
    throw new Error("供应商的回答不是所选协议的格式，请检查供应商类型和服务端点");
  }
  return { success: true, message: `模型 ${modelId} 生成测试成功` };
}
