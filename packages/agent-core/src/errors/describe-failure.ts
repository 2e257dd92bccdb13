/** What the person reads of a failure, and what they can do about it. */
import { ACCOUNT_TITLES } from "@riziro/shared/account";
import {
  FAILURE_ADVICE,
  FAILURE_TITLES,
  FAILURES,
  THINKING_SIGNATURE_ERROR,
  timeUntil,
  type AgentErrorCode,
  type FailureKind,
  type ServiceFailure,
} from "@riziro/shared/failures";
import type { TypedAgentError } from "../contract";
import { classifyFailure, DISK_FULL, PROGRAM_KILLED, serviceFailureIn } from "./error-code";
import { providerWordsOf } from "./error-details";
import { classifyNetworkFailure, type NetworkFailureKind } from "./failure-texts";
import { adviceOnUnanswered } from "./unanswered";

/**
 * The flag says whether asking again may help by itself. A false is not the last word: `failureOf`
 * also allows a retry where the raw text matches `PROGRAM_KILLED`.
 */
const CODES: Record<AgentErrorCode, readonly [title: string, canRetry: boolean]> = {
  invalid_api_key: [FAILURE_TITLES.invalid_api_key, true],
  login_expired: [FAILURE_TITLES.invalid_api_key, true],
  forbidden: [FAILURE_TITLES.forbidden, true],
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
/**
 * Shares its key "c" with the way out of `insufficient_credits`. The two do not meet, as
 * `failureOf` adds this one for `prompt_too_long` alone, whose default way out is the settings.
 */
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

/**
 * The first match wins, and its sentence replaces the raw text altogether. `adviceOn` looks here
 * before it reads the service's refusal, so a `finish_reason: content_filter` gets the sentence
 * below and not the general one for refused content.
 */
const KNOWN_FAILURES: readonly (readonly [RegExp, words: string])[] = [
  [DISK_FULL, "磁盘空间不足，请腾出空间后再发送消息继续"],
  [PROGRAM_KILLED, "执行进程被系统或其他程序结束了（可能是内存不足），发送消息即可继续"],
  [
    /no user query found in messages/i,
    "Ollama 在工具结果回传时中断了流式请求。当前多见于 Qwen3.8 + Ollama 0.32/0.33 的兼容性问题，请更新 Ollama 或暂时关闭思考模式后重试；普通对话不受影响。",
  ],
  [/finish_reason: (?:content_filter|sensitive)/, "回复被模型服务的内容过滤中断，请换一种说法"],
];

/** What a service's refusal is told as; its own sentence follows. `when` is when to ask again. */
const ADVICE: Record<FailureKind, string | ((when: string) => string)> = {
  "too-fast": (when) => `请求过于频繁，请${when}再试`,
  "used-up": (when) => `这个渠道的套餐用量已经用完，请${when}再试，或换一个渠道`,
  busy: (when) => `模型服务当前负载过高，请${when}再试，或换一个模型`,
  unavailable: (when) => `模型服务暂时不可用，请${when}再试，或换一个渠道`,
  // Words as for "unavailable", but the `Record` type demands an entry for each kind.
  failing: (when) => `模型服务暂时不可用，请${when}再试，或换一个渠道`,
  "given-up": "网关没有等到模型的回答就断开了。再发一次可能会再次计费",
  "no-money": FAILURE_ADVICE.billing_error,
  "wrong-key": CHECK_CHANNEL,
  "not-allowed": FAILURE_ADVICE.forbidden,
  "not-found": FAILURE_ADVICE.notFound,
  "too-long": "对话超出了模型能处理的长度，请压缩上下文或开启新会话",
  "refused-content": FAILURE_ADVICE.content_refused,
  "foreign-thoughts": THINKING_SIGNATURE_ERROR.message,
  "bad-request": FAILURE_ADVICE.invalid_request,
  "login-expired": "",
  "signed-out": "",
  "no-credits": "",
};

/**
 * No sentence ends with a full stop, because `adviceOn` may put the provider's words in brackets
 * behind it. "fetch failed" fits none of the finer patterns and so is told as `unknown`.
 */
const NETWORK_ADVICE: Record<NetworkFailureKind, string> = {
  parse_error: "模型服务的回复不完整，请重试",
  stream_interrupted: "回复在传输途中断开了，请检查网络后重试",
  timeout: "模型服务长时间没有响应，请检查网络和代理设置后重试",
  dns: "找不到模型服务的地址，请检查网络和渠道的 Base URL",
  connection_refused: "无法连接模型服务，请检查渠道的 Base URL 和代理设置",
  connection_reset: FAILURE_ADVICE.network_error,
  unknown: FAILURE_ADVICE.network_error,
};

/**
 * Joins advice and the service's words: "used-up" with 5,400,000 ms and "usage limit" becomes the
 * sentence for a used-up plan with 约 90 分钟后 in it, then （usage limit）.
 */
function adviceOnService({ kind, words, restMs }: ServiceFailure): string {
  const known = ADVICE[kind];
  // Rounded up, so that nobody is sent back too early: 61,000 ms count as 2 minutes. Advice that
  // is a plain string ignores the time.
  const advice = typeof known === "string" ? known : known(timeUntil(Math.ceil(restMs / 60_000)));
  // Of these nothing is to be learnt but how it goes on.
  if (!words || kind === "foreign-thoughts") return advice;
  // The kinds with empty advice, such as "login-expired", show the service's words alone, without
  // brackets.
  return advice ? `${advice}（${words}）` : words;
}

/**
 * Goes from the most particular sign to the most general, and the first that fits returns. Moving
 * a step up would let a vaguer sentence hide a better one.
 */
function adviceOn(raw: string, code: AgentErrorCode): readonly [words: string, wayOut?: typeof SETTINGS] {
  const unanswered = adviceOnUnanswered(raw);
  if (unanswered) return [unanswered];
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(raw));
  if (known) return [known[1]];
  const failure = serviceFailureIn(raw);
  // `classifyFailure` may have settled on another code by its rules, for instance `network_error`
  // for "socket hang up", before it looked at a status. Without this comparison the advice could
  // contradict the title.
  if (failure && FAILURES[failure.kind].turn === code) {
    // Where there is no JSON body, `providerWordsOf` returns the text whole, so the prefix is cut
    // here: "API Error: 429 slow down" leaves "slow down". A bare "400 …" keeps its number.
    const words = providerWordsOf(failure.words).replace(/^API Error: (?:\d{3}\b:? ?)?/, "");
    return [adviceOnService({ ...failure, words })];
  }
  const words = providerWordsOf(raw);
  if (code !== "network_error") return [code === "login_expired" ? raw : words];
  // `words` may be empty, as for a body of `{}`; then `&&` yields the empty string and no empty
  // brackets appear.
  return [`${NETWORK_ADVICE[classifyNetworkFailure(raw)]}${words && `（${words}）`}`];
}

/** From a failure as it came to what the person reads. `kind` is the runtime's own name for it, or empty. */
export function describeFailure(raw: string, kind = ""): TypedAgentError & { code: AgentErrorCode } {
  const code = classifyFailure(raw, kind);
  // The code goes in as well, so that message and title tell of the same failure. Where no
  // `wayOut` comes back, the `undefined` lets the default of `failureOf` choose one by code.
  const [message, wayOut] = adviceOn(raw, code);
  return failureOf(code, message, raw, wayOut);
}

/** For a failure of which all is known but the code's share. */
export function failureOf(code: AgentErrorCode, message: string, raw?: string, wayOut = WAYS_OUT[code] ?? SETTINGS) {
  const [title, mayPass] = CODES[code];
  // A killed program has the code `unknown_error`, which allows no retry in `CODES`, though
  // running it again may well succeed.
  const canRetry = mayPass || PROGRAM_KILLED.test(raw ?? "");
  // The order of the actions is what the tests compare: way out, retry, compaction.
  // `originalError` is left out only for `undefined`; an empty text is kept.
  return {
    code,
    title,
    message,
    actions: [wayOut, ...(canRetry ? [RETRY] : []), ...(code === "prompt_too_long" ? [COMPACT] : [])],
    canRetry,
    ...(raw !== undefined && { originalError: raw }),
  };
}
