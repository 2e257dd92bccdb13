import type { ConversationMessage } from "@riziro/shared/conversations";
import { ACCOUNT_TITLES } from "@riziro/shared/account";
import { CHECK_KEY, FAILURE_ADVICE, FAILURE_TITLES, replyFailureIn } from "@riziro/shared/failures";
import type { ReplyFailureCode } from "@riziro/shared/failures";

/** What each is about, and advice where its words alone would leave the person helpless. */
const causes: Record<ReplyFailureCode, readonly [title: string, advice?: string]> = {
  max_tokens: ["回复还没写完"],
  account_signed_out: [ACCOUNT_TITLES.account_signed_out],
  insufficient_credits: [ACCOUNT_TITLES.insufficient_credits],
  invalid_api_key: [FAILURE_TITLES.invalid_api_key, `请检查是否选择了正确的渠道和模型。${CHECK_KEY}`],
  forbidden: [FAILURE_TITLES.forbidden, FAILURE_ADVICE.forbidden],
  content_refused: [FAILURE_TITLES.content_refused, FAILURE_ADVICE.content_refused],
  prompt_too_long: [FAILURE_TITLES.prompt_too_long, FAILURE_ADVICE.prompt_too_long],
  billing_error: [FAILURE_TITLES.billing_error, FAILURE_ADVICE.billing_error],
  rate_limited: ["请求过于频繁"],
  request_timeout: ["请求暂时未响应"],
  upstream_unavailable: [FAILURE_TITLES.service_unavailable],
  network_error: [FAILURE_TITLES.network_error, FAILURE_ADVICE.network_error],
  unreachable: [FAILURE_TITLES.network_error],
  wrong_address: ["请求地址可能不正确"],
  not_found: [FAILURE_TITLES.invalid_request, FAILURE_ADVICE.notFound],
  invalid_request: [FAILURE_TITLES.invalid_request, FAILURE_ADVICE.invalid_request],
};

interface Failure {
  text: string;
  code: ReplyFailureCode | undefined;
  title: string | undefined;
  advice: string | undefined;
}

export function explainFailure({ error, errorCode }: Pick<ConversationMessage, "error" | "errorCode">): Failure {
  // A log that was written by hand may hold anything here.
  const text = typeof error === "string" ? error : JSON.stringify(error);
  const code = errorCode ?? replyFailureIn(text);
  const [title, advice = ""] = (code && causes[code]) ?? [];
  // Some failures bring the same advice in their own words.
  return { text: withoutEnvelope(text), code, title, advice: text.startsWith(advice) ? undefined : advice };
}

/** Providers wrap their sentence in JSON, which may have been cut off behind it. */
function withoutEnvelope(text: string): string {
  const [, before, sentence] =
    /^([^{]* API 错误 \(\d+\): )[[\s]*\{[^]*?"message": *("(?:[^"\\]|\\.)+")/.exec(text) ?? [];
  try {
    return sentence ? `${before}${JSON.parse(sentence) as string}` : text;
  } catch {
    return text;
  }
}
