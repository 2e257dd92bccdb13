/** By which everybody knows a failure once it is stored. */
import { accountFailureIn } from "../account";
import type { SDKAssistantMessage } from "../agent-messages";
import type { RetryAttempt } from "../messages";
import { SIGN_IN_AGAIN } from "../providers";
import { isThinkingSignatureError } from "./refused-thoughts";
import { kindOfFailure } from "./meaning";
import { FAILURES } from "./service-failure";

/** Why a model of Chat has not answered, or not to the end. */
export type ReplyFailureCode =
  /** The model may write no more at once, and can go on. */
  | "max_tokens"
  | "invalid_api_key"
  | "forbidden"
  | "content_refused"
  | "prompt_too_long"
  | "billing_error"
  | "account_signed_out"
  | "insufficient_credits"
  | "rate_limited"
  | "request_timeout"
  | "upstream_unavailable"
  | "network_error"
  /** Nobody answered at that address; the words say what to look after. */
  | "unreachable"
  | "wrong_address"
  | "not_found"
  | "invalid_request";

/** Why an agent's turn has failed. */
export type AgentErrorCode =
  | "invalid_api_key"
  | "login_expired"
  | "forbidden"
  | "billing_error"
  | "account_signed_out"
  | "insufficient_credits"
  | "rate_limited"
  | "prompt_too_long"
  | "content_refused"
  | "invalid_request"
  | "service_unavailable"
  | "service_error"
  | "provider_error"
  | "empty_output"
  | "network_error"
  | "invalid_model"
  | "agent_runtime_not_found"
  | "thinking_signature_invalid"
  | "unknown_error";

const says = (pattern: RegExp) => (text: string) => pattern.test(text);

/** The first that fits decides. */
const SENTENCES: readonly (readonly [ReplyFailureCode, (text: string) => boolean])[] = [
  ["max_tokens", says(/^回复达到了模型的长度上限/)],
  ["billing_error", says(/^这个渠道的余额或额度不足/)],
  ["rate_limited", says(/请求过于频繁/)],
  ["request_timeout", says(/暂时未能响应/)],
  ["upstream_unavailable", says(/服务暂时不可用/)],
  [
    "network_error",
    says(/^与 .+ 的连接在回答完成前中断了$|ECONN|ETIMEDOUT|fetch failed|socket hang up|ENOTFOUND|EAI_AGAIN/),
  ],
  ["unreachable", says(/拒绝连接|请检查地址|网络无法到达|长时间没有回答/)],
  ["wrong_address", says(/^请求地址未匹配到上游接口/)],
];

/** For the replies that earlier versions have stored without a code. */
export function replyFailureIn(text: string): ReplyFailureCode | undefined {
  const [, status, words = ""] = / API 错误 \((4\d\d)\)(.*)/s.exec(text) ?? [];
  const kind = accountFailureIn(text) ?? (status && kindOfFailure({ status: Number(status), words }));
  return kind ? FAILURES[kind].reply : SENTENCES.find(([, fits]) => fits(text))?.[0];
}

/** Why an agent's turn has failed. Some codes were less exact in earlier versions, and the words have to help. */
export function turnFailureOf({ _errorCode, error }: Pick<SDKAssistantMessage, "_errorCode" | "error">) {
  const words = error?.message ?? "";
  if (isThinkingSignatureError(words)) return "thinking_signature_invalid";
  return _errorCode === "invalid_api_key" && words.includes(SIGN_IN_AGAIN) ? "login_expired" : _errorCode;
}

/** What is told of an attempt that failed. Earlier versions of a Core give no code. */
export const isServiceBusy = ({ errorCode, reason }: Pick<RetryAttempt, "errorCode" | "reason">): boolean =>
  errorCode === undefined
    ? /繁忙|服务暂时不可用|HTTP (?:503|529)\b/.test(reason)
    : errorCode === "provider_error" || errorCode === "service_unavailable";
