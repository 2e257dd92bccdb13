/** What a provider's refusal means, in a sentence for the person who set up the channel. */
import { excerpt, protocolAdapters } from "@riziro/model-client";
import { describeProvider, normalizeAddress, PROVIDER_DIRECTORY } from "@riziro/shared/providers";
import type { ProviderAnswer } from "./provider-line";
import type { ProbeTarget } from "./target";

export const isRefusal = ({ status }: ProviderAnswer): boolean => status < 200 || status > 299;

/** Why the provider did not answer a request for its models, or a test of one of them. */
export function describeRefusal(target: ProbeTarget, answer: ProviderAnswer, kind: "catalog" | "test"): string {
  const { status, text, address } = answer;
  const failure = `请求失败 (${status})${withColon(excerpt(text, 200))}`;
  if (kind === "catalog" && target.provider === "ollama") {
    const hint = status === 404 ? "；请确认 Ollama 服务已启动" : "";
    return `Ollama 请求失败 (${status})${hint}${withColon(excerpt(text, 200))}`;
  }
  const { wrongKey, explainsKey, nameAddress } = protocolAdapters[target.protocol].refusals;
  if (wrongKey.includes(status)) {
    if (explainsKey && kind === "test") return `API Key 无效${withColon(excerpt(text, 150))}`;
    return describeProvider(target.provider)?.keyOptional ? "本地服务要求认证，请填写它生成的 API Key" : "API Key 无效";
  }
  const place = nameAddress.includes(kind) ? `；当前测试端点为 ${address}` : "";
  return failure + hintFor(status) + place + (kind === "test" ? deepSeekHint(target) : "");
}

const hints: Readonly<Record<number, string>> = {
  402: "；账户余额不足",
  403: "；这个 API Key 没有权限，或所在地区不受支持",
  451: "；所在地区不受支持，请检查代理设置",
  404: "；请检查服务端点和模型名称",
  429: "；请求过于频繁或额度已用完，请稍后重试",
};

const hintFor = (status: number): string => hints[status] ?? (status >= 500 ? "；供应商的服务暂时不可用" : "");

/** DeepSeek's two protocols have two addresses, which people mix up. */
function deepSeekHint({ provider, protocol, baseUrl }: ProbeTarget): string {
  const address = PROVIDER_DIRECTORY.deepseek.agentBaseUrl!;
  if (provider !== "deepseek" || protocol !== "anthropic-messages" || normalizeAddress(baseUrl) === address) return "";
  return `。DeepSeek 内置渠道使用 Anthropic 协议，Base URL 应为 ${address}，而不是 OpenAI 兼容的 /v1`;
}

const withColon = (text: string): string => text && `: ${text}`;
