/** What the person reads of a failure, and what they can do about it. */
import { ACCOUNT_TITLES, accountRefusalIn } from "@riziro/shared/account";
import { FAILURE_ADVICE, FAILURE_TITLES, THINKING_SIGNATURE_ERROR, timeUntil } from "@riziro/shared/failures";
import type { TypedAgentError } from "../contract";
import {
  classifyFailure,
  DISK_FULL,
  PLAN_USED_UP,
  PROGRAM_KILLED,
  REST_ASKED,
  type AgentErrorCode,
} from "./error-code";
import { providerWordsOf } from "./error-details";
import { classifyNetworkFailure, extractHttpStatus, type NetworkFailureKind } from "./failure-texts";
import { adviceOnUnanswered } from "./unanswered";

const CODES: Record<AgentErrorCode, readonly [title: string, canRetry: boolean]> = {
  invalid_api_key: [FAILURE_TITLES.invalid_api_key, true],
  login_expired: [FAILURE_TITLES.invalid_api_key, true],
  billing_error: [FAILURE_TITLES.billing_error, false],
  account_signed_out: [ACCOUNT_TITLES.account_signed_out, true],
  insufficient_credits: [ACCOUNT_TITLES.insufficient_credits, true],
  rate_limited: [FAILURE_TITLES.rate_limited, true],
  prompt_too_long: [FAILURE_TITLES.prompt_too_long, false],
  content_refused: [FAILURE_TITLES.content_refused, false],
  invalid_request: [FAILURE_TITLES.invalid_request, false],
  service_unavailable: [FAILURE_TITLES.service_unavailable, true],
  service_error: ["服务错误", true],
  provider_error: ["服务繁忙", true],
  empty_output: ["模型未生成回复", true],
  network_error: [FAILURE_TITLES.network_error, true],
  invalid_model: ["模型不可用", false],
  agent_runtime_not_found: ["Agent 核心未就绪", false],
  thinking_signature_invalid: [THINKING_SIGNATURE_ERROR.title, true],
  unknown_error: ["Agent 执行失败", false],
};

const RETRY = { key: "r", label: "重试", action: "retry" };
const SELECT_MODEL = { key: "m", label: "重新选择模型", action: "select_model" };
const SETTINGS = { key: "s", label: "设置", action: "settings" };
const COMPACT = { key: "c", label: "压缩上下文", action: "compact" };
/** What the person is offered for a failure. For all codes that are not named here, it is the settings. */
const WAYS_OUT: Partial<Record<AgentErrorCode, typeof SETTINGS>> = {
  thinking_signature_invalid: { key: "n", label: "在新对话继续", action: "retry_in_new_session" },
  invalid_api_key: SELECT_MODEL,
  // Both lead into the settings, and not to a channel, where the person has nothing to mend.
  account_signed_out: { key: "a", label: "登录团队账号", action: "open_account" },
  insufficient_credits: { key: "c", label: "查看额度", action: "open_credits" },
};

const CHECK_CHANNEL = "请检查是否选择了正确的 Riziro 供应渠道和模型";

const KNOWN_FAILURES: readonly (readonly [RegExp, words: string, wayOut?: typeof SETTINGS])[] = [
  [DISK_FULL, "磁盘空间不足，请腾出空间后再发送消息继续"],
  [PROGRAM_KILLED, "执行进程被系统或其他程序结束了（可能是内存不足），发送消息即可继续"],
  [
    /no user query found in messages/i,
    "Ollama 在工具结果回传时中断了流式请求。当前多见于 Qwen3.8 + Ollama 0.32/0.33 的兼容性问题，请更新 Ollama 或暂时关闭思考模式后重试；普通对话不受影响。",
  ],
  [/finish_reason: (?:content_filter|sensitive)/, "回复被模型服务的内容过滤中断，请换一种说法"],
  [/not logged in|please run \/login|api key|unauthorized|invalid.*key|authentication/i, CHECK_CHANNEL, SELECT_MODEL],
  [/validation|schema/i, "API 请求格式校验失败，请重试或开启新会话"],
];

const ADVICE: Partial<Record<AgentErrorCode, string>> = {
  billing_error: FAILURE_ADVICE.billing_error,
  rate_limited: "请求过于频繁，请稍后再试",
  prompt_too_long: "对话超出了模型能处理的长度，请压缩上下文或开启新会话",
  service_unavailable: "模型服务暂时不可用，请稍后再试，或换一个渠道",
  service_error: "模型服务暂时不可用，请稍后再试，或换一个渠道",
  provider_error: "模型服务当前负载过高，请稍后再试，或换一个模型",
  content_refused: FAILURE_ADVICE.content_refused,
  invalid_request: FAILURE_ADVICE.invalid_request,
  invalid_model: "请在设置中确认这个渠道提供所选的模型，或换一个模型",
};

/** Google calls that an invalid request. */
const WRONG_COUNTRY = /User location is not supported/;

/** For a refusal whose words tell nothing that we know. */
const STATUS_ADVICE: Record<number, string> = {
  403: FAILURE_ADVICE.forbidden,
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

/** Followed by the provider's own words where they add something. */
function adviceOn(raw: string, code: AgentErrorCode): readonly [words: string, wayOut?: typeof SETTINGS] {
  const refusal = accountRefusalIn(raw);
  if (refusal) return [refusal.message];
  const unanswered = adviceOnUnanswered(raw);
  if (unanswered) return [unanswered];
  if (code === "login_expired") return [raw];
  if (code === "thinking_signature_invalid") return [THINKING_SIGNATURE_ERROR.message];
  const usedUp = PLAN_USED_UP.exec(raw);
  if (usedUp) return [`ChatGPT 订阅的额度已用完，请${timeUntil(Number(usedUp[1]))}再试，或换一个渠道`];
  const rest = REST_ASKED.exec(raw);
  if (rest) return [`模型服务现在太忙，请${timeUntil(Math.ceil(Number(rest[1]) / 60))}再试，或换一个模型`];
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(raw));
  if (known) return [known[1], known[2]];
  if (code === "invalid_api_key") return [CHECK_CHANNEL];
  const usual =
    code === "network_error"
      ? NETWORK_ADVICE[classifyNetworkFailure(raw)]
      : (ADVICE[code] ?? STATUS_ADVICE[extractHttpStatus(raw) ?? 0]);
  const advice = WRONG_COUNTRY.test(raw) ? FAILURE_ADVICE.forbidden : usual;
  const words = providerWordsOf(raw).replace(/^API Error: (?:\d{3}\b:? ?)?/, "");
  return [advice && words ? `${advice}（${words}）` : (advice ?? words)];
}

/** From a failure as it came to what the person reads. `kind` is the runtime's own name for it, or empty. */
export function describeFailure(raw: string, kind = ""): TypedAgentError & { code: AgentErrorCode } {
  const code = classifyFailure(raw, kind);
  const [message, wayOut] = adviceOn(raw, code);
  return failureOf(code, message, raw, wayOut);
}

/** For a failure of which all is known but the code's share. */
export function failureOf(code: AgentErrorCode, message: string, raw?: string, wayOut = WAYS_OUT[code] ?? SETTINGS) {
  const [title, mayPass] = CODES[code];
  const canRetry = mayPass || PROGRAM_KILLED.test(raw ?? "");
  return {
    code,
    title,
    message,
    actions: [wayOut, ...(canRetry ? [RETRY] : []), ...(code === "prompt_too_long" ? [COMPACT] : [])],
    canRetry,
    ...(raw !== undefined && { originalError: raw }),
  };
}
