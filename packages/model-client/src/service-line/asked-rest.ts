import type { HttpAnswer } from "@riziro/desktop/network";

/** Some say it only to people: "Please try again in 7m12s", `"retryDelay": "34s"`, "请 30 秒后重试". */
const IN_WORDS =
  /(?:try again|retry)\w*[^\w。]*(?:(?:in|after)\W+)?((?:[\d.]+ ?(?:ms|[smh])[a-z]*,? ?)+)|(\d+ ?(?:秒|分)钟?[之以]?后)/i;
const UNITS: Readonly<Record<string, number>> = { ms: 0.001, s: 1, 秒: 1, m: 60, 分: 60, h: 3600 };

/** How many seconds a service wants to be left alone, which it says in one form of several; 0 when it does not. */
function askedRest(headers: HttpAnswer["headers"], refusal: string): number {
  const { "retry-after-ms": milliseconds, "retry-after": rest, date } = headers;
  const untilThen = Date.parse(String(rest)) - (Date.parse(String(date)) || Date.now());
  const [, words, zh] = IN_WORDS.exec(refusal) ?? [];
  const parts = [...(words ?? zh ?? "").matchAll(/([\d.]+) ?(ms|[smh秒分])/gi)];
  const inWords = parts.reduce((sum, [, count, unit = ""]) => sum + Number(count) * UNITS[unit.toLowerCase()]!, 0);
  const forms = [Number(milliseconds) / 1000, Number(rest), untilThen / 1000, inWords];
  return Math.max(0, forms.find((seconds) => seconds > 0) ?? 0);
}

/** Whoever asks for the service reads seconds, under one name. */
export function withAskedRest(headers: HttpAnswer["headers"], refusal: string): HttpAnswer["headers"] {
  const { "retry-after-ms": _, "retry-after": _1, ...others } = headers;
  const seconds = askedRest(headers, refusal);
  return seconds > 0 ? { ...others, "retry-after": String(seconds) } : others;
}
