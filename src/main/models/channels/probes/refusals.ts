/** What a provider's refusal means, in a sentence for the person who set up the channel. */
import { protocolAdapters } from "@riziro/model-client";
import { shortened } from "@riziro/shared";
import type { FailureKind, ServiceFailure } from "@riziro/shared/failures";
import { describeProvider, normalizeAddress, PROVIDER_DIRECTORY } from "@riziro/shared/providers";
import type { ProbeTarget } from "./target";

type Question = "catalog" | "test";

/** Why the provider did not answer a request for its models, or a test of one of them, at this address. */
export function describeRefusal(
  target: ProbeTarget,
  { kind, status, words }: ServiceFailure,
  address: string,
  question: Question,
): string {
  const failed = `请求失败${status ? ` (${status})` : ""}`;
  const told = withColon(shortened(words, 200));
  if (question === "catalog" && target.provider === "ollama") {
    return `Ollama ${failed}${status === 404 ? "；请确认 Ollama 服务已启动" : ""}${told}`;
  }
  const { explainsKey, nameAddress } = protocolAdapters[target.protocol].refusals;
  if (kind === "wrong-key") {
    if (explainsKey && question === "test") return `API Key 无效${withColon(shortened(words, 150))}`;
    return describeProvider(target.provider)?.keyOptional ? "本地服务要求认证，请填写它生成的 API Key" : "API Key 无效";
  }
  const place = nameAddress.includes(question) ? `；当前测试端点为 ${address}` : "";
  return failed + told + HINTS[kind] + place + (question === "test" ? deepSeekHint(target) : "");
}

const HINTS: Record<FailureKind, string> = {
  "too-fast": "；请求过于频繁，请稍后重试",
  "used-up": "；套餐用量已经用完，请稍后重试",
  busy: "；供应商的服务暂时不可用",
  unavailable: "；供应商的服务暂时不可用",
  failing: "；供应商的服务暂时不可用",
  "given-up": "；供应商的服务暂时不可用",
  "no-money": "；账户余额不足",
  "wrong-key": "",
  "not-allowed": "；请检查这个 API Key 的权限、服务支持的地区和代理设置",
  "not-found": "；请检查服务端点和模型名称",
  "too-long": "",
  "refused-content": "",
  "foreign-thoughts": "",
  "bad-request": "",
  "login-expired": "",
  "signed-out": "",
  "no-credits": "",
};

/** DeepSeek's two protocols have two addresses, which people mix up. */
function deepSeekHint({ provider, protocol, baseUrl }: ProbeTarget): string {
  const address = PROVIDER_DIRECTORY.deepseek.agentBaseUrl!;
  if (provider !== "deepseek" || protocol !== "anthropic-messages" || normalizeAddress(baseUrl) === address) return "";
  return `。DeepSeek 内置渠道使用 Anthropic 协议，Base URL 应为 ${address}，而不是 OpenAI 兼容的 /v1`;
}

const withColon = (text: string): string => text && `: ${text}`;
