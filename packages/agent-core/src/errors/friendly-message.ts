/*
 * Turns a raw failure into one sentence for the person. Account refusals, expired logins, used-up
 * plans and known patterns are tried in that order, and each returns at once with a finished
 * sentence. What remains gets advice by its code, or else by its HTTP status, and only there are
 * the provider's own words added.
 */
import { accountRefusalIn } from "@riziro/shared/account";
import { FAILURE_ADVICE } from "@riziro/shared/failures";
import { SIGN_IN_AGAIN } from "@riziro/shared/providers";
import { classifyFailure, DISK_FULL, PLAN_USED_UP, PROGRAM_KILLED, type AgentErrorCode } from "./error-code";
import { providerWordsOf } from "./error-details";
import { classifyNetworkFailure, extractHttpStatus, type NetworkFailureKind } from "./failure-texts";

export const CHECK_CHANNEL = "请检查是否选择了正确的 Riziro 供应渠道和模型";

/**
 * The broad patterns stand last, and the first match wins: a text with both "api key" and "schema"
 * is told to check the channel.
 */
const KNOWN_FAILURES: readonly (readonly [RegExp, string])[] = [
  [DISK_FULL, "磁盘空间不足，请腾出空间后再发送消息继续"],
  [PROGRAM_KILLED, "执行进程被系统或其他程序结束了（可能是内存不足），发送消息即可继续"],
  [
    /no user query found in messages/i,
    "Ollama 在工具结果回传时中断了流式请求。当前多见于 Qwen3.8 + Ollama 0.32/0.33 的兼容性问题，请更新 Ollama 或暂时关闭思考模式后重试；普通对话不受影响。",
  ],
  [/finish_reason: (?:content_filter|sensitive)/, "回复被模型服务的内容过滤中断，请换一种说法"],
  [/not logged in|please run \/login|api key|unauthorized|invalid.*key|authentication/i, CHECK_CHANNEL],
  [/validation|schema/i, "API 请求格式校验失败，请重试或开启新会话"],
];

const ADVICE: Partial<Record<AgentErrorCode, string>> = {
  billing_error: FAILURE_ADVICE.billing_error,
  rate_limited: "请求过于频繁，请稍后再试",
  prompt_too_long: "对话超出了模型能处理的长度，请压缩上下文或开启新会话",
  service_unavailable: "模型服务暂时不可用，请稍后再试，或换一个渠道",
  service_error: "模型服务暂时不可用，请稍后再试，或换一个渠道",
  provider_error: "模型服务当前负载过高，请稍后再试，或换一个模型",
  invalid_request: FAILURE_ADVICE.invalid_request,
  invalid_model: "请在设置中确认这个渠道提供所选的模型，或换一个模型",
};

/** For a refusal whose words tell nothing that we know. */
const STATUS_ADVICE: Record<number, string> = {
  403: "模型服务拒绝了这次请求，请检查密钥的权限、服务支持的地区和代理设置",
  404: FAILURE_ADVICE.notFound,
};

const NETWORK_ADVICE: Record<NetworkFailureKind, string> = {
  parse_error: "模型服务的回复不完整，请重试",
  stream_interrupted: "回复在传输途中断开了，请检查网络后重试",
  timeout: "模型服务长时间没有响应，请检查网络和代理设置后重试",
  dns: "找不到模型服务的地址，请检查网络和渠道的 Base URL",
  connection_refused: "无法连接模型服务，请检查渠道的 Base URL 和代理设置",
  connection_reset: FAILURE_ADVICE.network_error,
  unknown: FAILURE_ADVICE.network_error,
};

function timeUntil(minutes: number): string {
  // Catches NaN as well as 0, so a time that is no number reads as "later".
  if (!minutes) return "稍后";
  // 119 stays 约 119 分钟后, while 121 is rounded up to 约 3 小时后.
  return minutes < 120 ? `约 ${minutes} 分钟后` : `约 ${Math.ceil(minutes / 60)} 小时后`;
}

/** What the person can do about a failure, followed by the provider's own words where they add something. */
export function friendlyErrorMessage(raw: string, code = classifyFailure("", raw)): string {
  const refusal = accountRefusalIn(raw);
  if (refusal) return refusal.message;
  if (raw.endsWith(SIGN_IN_AGAIN)) return raw;
  const usedUp = PLAN_USED_UP.exec(raw);
  if (usedUp) return `ChatGPT 订阅的额度已用完，请${timeUntil(Number(usedUp[1]))}再试，或换一个渠道`;
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(raw));
  if (known) return known[1];
  if (code === "invalid_api_key") return CHECK_CHANNEL;
  // Without a status the lookup uses 0, which has no entry, so `advice` stays undefined.
  const advice =
    code === "network_error"
      ? NETWORK_ADVICE[classifyNetworkFailure(raw)]
      : (ADVICE[code] ?? STATUS_ADVICE[extractHttpStatus(raw) ?? 0]);
  const words = providerWordsOf(raw).replace(/^API Error: (?:\d{3}\b:? ?)?/, "");
  // With advice but no words, the advice stands alone; without advice, the words do.
  return advice && words ? `${advice}（${words}）` : (advice ?? words);
}
