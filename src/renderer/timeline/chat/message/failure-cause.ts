import { FAILURE_TITLES } from "@riziro/shared/failures";

/** One provider answers a wrong key with 400, and says so only in words. */
const causes: readonly [keyof typeof FAILURE_TITLES, RegExp][] = [
  ["invalid_api_key", / API 错误 \(40[13]\)|API_KEY_INVALID|API key not valid/],
  ["billing_error", / API 错误 \(402\)|余额不足|额度不足|欠费/],
  ["rate_limited", /请求过于频繁/],
  ["service_unavailable", /服务暂时不可用|暂时未能响应/],
  ["network_error", /ECONN|ENOTFOUND|ETIMEDOUT|EAI_AGAIN|fetch failed|socket hang up/],
];

/** The words of a failed reply, and what they are about where that is known. */
export function explainFailure(error: unknown): { text: string; cause?: keyof typeof FAILURE_TITLES } {
  // A log that was written by hand may hold anything here.
  const text = typeof error === "string" ? error : JSON.stringify(error);
  const [cause] = causes.find(([, pattern]) => pattern.test(text)) ?? [];
  return { text: withoutEnvelope(text), ...(cause && { cause }) };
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
