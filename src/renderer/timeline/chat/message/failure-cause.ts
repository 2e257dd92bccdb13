import { CHECK_KEY, FAILURE_ADVICE, FAILURE_TITLES } from "@riziro/shared/failures";

/** The first that fits decides. One provider answers a wrong key with 400, and says so only in words. */
const causes: readonly [title: string, pattern: RegExp, advice?: string][] = [
  [
    FAILURE_TITLES.invalid_api_key,
    / API 错误 \(40[13]\)|API_KEY_INVALID|API key not valid/,
    `请检查是否选择了正确的渠道和模型。${CHECK_KEY}`,
  ],
  [FAILURE_TITLES.billing_error, / API 错误 \(402\)|余额不足|额度不足|欠费/, FAILURE_ADVICE.billing_error],
  ["请求过于频繁", /请求过于频繁/],
  ["请求暂时未响应", /暂时未能响应/],
  [FAILURE_TITLES.service_unavailable, /服务暂时不可用/],
  [
    FAILURE_TITLES.network_error,
    /^与 .+ 的连接在回答完成前中断了$|ECONN|ETIMEDOUT|fetch failed|socket hang up|ENOTFOUND|EAI_AGAIN/,
    FAILURE_ADVICE.network_error,
  ],
  [FAILURE_TITLES.network_error, /拒绝连接|请检查地址|网络无法到达|长时间没有回答/],
  ["请求地址可能不正确", /^请求地址未匹配到上游接口/],
  [FAILURE_TITLES.invalid_request, / API 错误 \(404\)/, FAILURE_ADVICE.notFound],
  [FAILURE_TITLES.invalid_request, / API 错误 \(4\d\d\)/, FAILURE_ADVICE.invalid_request],
];

export interface Failure {
  text: string;
  /** What it is about, where that is known. */
  title?: string;
  /** Where the words alone would leave the person helpless. */
  advice?: string;
}

export function explainFailure(error: unknown): Failure {
  // A log that was written by hand may hold anything here.
  const text = typeof error === "string" ? error : JSON.stringify(error);
  const [title, , advice] = causes.find(([, pattern]) => pattern.test(text)) ?? [];
  return { text: withoutEnvelope(text), ...(title && { title }), ...(advice && { advice }) };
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
