import type { HttpAnswer } from "@riziro/desktop/network";

/**
 * Some say it only to people: "Please try again in 7m12s", `"retryDelay": "34s"`, "请 30 秒后重试". Every piece has its
 * greatest length, or a long refusal could keep the whole host busy for minutes.
 */
const IN_WORDS =
  /(?:try again|retry)\w{0,20}[^\w。]{0,20}(?:(?:in|after)\W{1,9})?((?:[\d.]{1,20} ?(?:ms|[smh])[a-z]{0,9},? ?){1,4})|(\d{1,9} ?(?:秒|分)钟?[之以]?后)/i;
const UNITS: Readonly<Record<string, number>> = { ms: 0.001, s: 1, 秒: 1, m: 60, 分: 60, h: 3600 };

/** Whoever names a longer one, in seconds, has meant something else, such as a point in time. */
const LONGEST_REST = 31 * 86_400;

/** How many seconds a service wants to be left alone, which it says in one form of several; 0 when it does not. */
function askedRest(headers: HttpAnswer["headers"], refusal: string): number {
  const { "retry-after-ms": milliseconds, "retry-after": rest, date } = headers;
  const untilThen = Date.parse(String(rest)) - (Date.parse(String(date)) || Date.now());
  const [, words, zh] = IN_WORDS.exec(refusal) ?? [];
  const parts = [...(words ?? zh ?? "").matchAll(/([\d.]+) ?(ms|[smh秒分])/gi)];
  const inWords = parts.reduce((sum, [, count, unit = ""]) => sum + Number(count) * UNITS[unit.toLowerCase()]!, 0);
  const forms = [Number(milliseconds) / 1000, Number(rest), untilThen / 1000, inWords];
  return forms.find((seconds) => seconds > 0 && seconds < LONGEST_REST) ?? 0;
}

/** Whoever asks for the service reads seconds, under one name. */
export function withAskedRest(headers: HttpAnswer["headers"], refusal: string): HttpAnswer["headers"] {
  const { "retry-after-ms": _, "retry-after": _1, ...others } = headers;
  const seconds = askedRest(headers, refusal);
  return seconds > 0 ? { ...others, "retry-after": String(seconds) } : others;
}
