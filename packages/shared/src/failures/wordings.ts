/** How providers and gateways say what is wrong with a request, in whatever language and with whatever status. */
import { accountRefusalIn } from "../account";
import type { SDKAssistantMessage } from "../agent-messages";
import type { RetryAttempt } from "../messages";
import { SIGN_IN_AGAIN } from "../providers";
import { isPromptTooLong } from "./too-long";

const EMPTY_ACCOUNT =
  /insufficient[ _](?:user[ _])?(?:quota|balance|credit|fund)|(?:credit )?balance is (?:too low|insufficient)|out of credits|payment required|arrearage|overdue balance|(?:余额|额度)(?:已?用[尽完]|已?耗尽|不足)|欠费|free (?:tier|quota|trial)[^.]{0,40}(?:exhausted|used up|expired|ended)/i;
const ABOUT_MONEY = /billing|quota|credit|balance(?!r)|payment|subscription/i;
/** Who says when to come back means the pace, even where a sentence about plans and billing follows. */
const NAMES_A_TIME =
  /(?:try again|retry|wait|reset)\w*\W+(?:(?:in|after|for|delay)\W+)?~?\d|retry.?(?:after|delay)\W+\d|\d+ ?(?:秒|分钟)(?:钟)?后/i;

export function isEmptyAccount(text: string): boolean {
  return EMPTY_ACCOUNT.test(text) || (ABOUT_MONEY.test(text) && !NAMES_A_TIME.test(text));
}

/** Many say this with a status that means something else. Only where too much was asked are vaguer words enough. */
export const hasNoMoney = (status: number, text: string): boolean =>
  status === 429 ? isEmptyAccount(text) : [400, 401, 403].includes(status) && EMPTY_ACCOUNT.test(text);

const REFUSED_CONTENT =
  /content.?(?:filter|policy|management)|prohibited_content|data_inspection|(?:inappropriate|sensitive) (?:content|information)|new_sensitive|content exists risk|considered high risk|safety system|usage (?:polic|guideline)|refused to complete the request|(?:finish_reason|stopped with): (?:sensitive|(?:image_)?safety|blocklist|spii|guardrail)|内容(?:安全|审核|合规)|审核(?:未|没有|不)通过|敏感(?:内容|信息|词)/i;

export const isContentRefused = (text: string): boolean => REFUSED_CONTENT.test(text);

const REFUSED_SIGNATURE =
  /signature.{0,40}thinking|thinking.{0,60}signature|thought[ _]?signature|thinking.{0,60}blocks.{0,80}cannot be modified/i;

export function isThinkingSignatureError(text: string): boolean {
  return REFUSED_SIGNATURE.test(text);
}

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

const says = (pattern: RegExp) => (text: string) => pattern.test(text);
const refusedFor = (isReason: (words: string) => boolean) => (text: string) =>
  isReason(/ API 错误 \(4\d\d\)(.*)/s.exec(text)?.[1] ?? "");

/** The first that fits decides. One provider answers a wrong key with 400, and says so only in words. */
const REPLY_FAILURES: readonly (readonly [ReplyFailureCode, (text: string) => boolean])[] = [
  ["max_tokens", says(/^回复达到了模型的长度上限/)],
  ["invalid_api_key", says(/ API 错误 \(401\)|API_KEY_INVALID|API key not valid/)],
  ["billing_error", says(/ API 错误 \(402\)|余额不足|额度不足|欠费/)],
  ["content_refused", refusedFor(isContentRefused)],
  ["prompt_too_long", refusedFor(isPromptTooLong)],
  ["forbidden", says(/ API 错误 \(4(?:03|51)\)/)],
  ["rate_limited", says(/请求过于频繁/)],
  ["request_timeout", says(/暂时未能响应/)],
  ["upstream_unavailable", says(/服务暂时不可用/)],
  [
    "network_error",
    says(/^与 .+ 的连接在回答完成前中断了$|ECONN|ETIMEDOUT|fetch failed|socket hang up|ENOTFOUND|EAI_AGAIN/),
  ],
  ["unreachable", says(/拒绝连接|请检查地址|网络无法到达|长时间没有回答/)],
  ["wrong_address", says(/^请求地址未匹配到上游接口/)],
  ["not_found", says(/ API 错误 \(404\)/)],
  ["invalid_request", says(/ API 错误 \(4\d\d\)/)],
];

/** For what only words tell: a provider's own, and the replies that earlier versions have stored without a code. */
export const replyFailureIn = (text: string): ReplyFailureCode | undefined =>
  accountRefusalIn(text)?.code ?? REPLY_FAILURES.find(([, fits]) => fits(text))?.[0];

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
