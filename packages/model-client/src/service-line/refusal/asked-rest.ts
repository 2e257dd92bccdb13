import type { HttpAnswer } from "@riziro/desktop/network";

/**
 * Some say it only to people: "Please try again in 7m12s", `"retryDelay": "34s"`, "请 30 秒后重试". Every piece has its
 * greatest length, or a long refusal could keep the whole host busy for minutes.
 */
const IN_WORDS =
  /(?:try again|retry|resets?|wait)\w{0,20}[^\w。]{0,20}(?:(?:in|after)\W{1,9})?((?:[\d.]{1,20} ?(?:ms|[smhd])[a-z]{0,9},? ?){1,4})|((?:\d{1,9} ?(?:秒|分|小时|天)钟? ?){1,4}[之以]?后)/i;
const UNITS: Readonly<Record<string, number>> = {
  ms: 0.001,
  s: 1,
  秒: 1,
  m: 60,
  分: 60,
  h: 3600,
  小: 3600,
  d: 86_400,
  天: 86_400,
};
/** "reset at 2026-12-31 18:00:00 +0800 CST", "将在 2026-12-31 18:00:00 重置", "2027-01-01 at 00:00 UTC". */
const AT_A_TIME = /(20\d\d-\d\d-\d\d)(?:T| at | )(\d\d:\d\d(?::\d\d)?)(?:\.\d{1,9})? ?(Z|UTC|GMT|[+-]\d\d:?\d\d)?/i;
const IN_FIELDS = /"(?:resets?|retry)_(?:in|after)(?:_seconds)?" ?: ?"?(\d{1,9})/i;

/** Whoever names a longer one, in seconds, has meant something else, such as a point in time. */
const LONGEST_REST = 31 * 86_400;

/** How many seconds a service wants to be left alone, which it says in one form of several; 0 when it does not. */
export function askedRest(headers: HttpAnswer["headers"], refusal: string): number {
  const { "retry-after-ms": milliseconds, "retry-after": rest, date } = headers;
  const now = Date.parse(String(date)) || Date.now();
  const [, words, zh] = IN_WORDS.exec(refusal) ?? [];
  const parts = [...(words ?? zh ?? "").matchAll(/([\d.]+) ?(ms|[smhd秒分小天])/gi)];
  const inWords = parts.reduce((sum, [, count, unit = ""]) => sum + Number(count) * UNITS[unit.toLowerCase()]!, 0);
  const forms = [
    Number(milliseconds) / 1000,
    Number(rest),
    (Date.parse(String(rest)) - now) / 1000,
    inWords,
    Number(IN_FIELDS.exec(refusal)?.[1]),
    (timeNamed(refusal) - now) / 1000,
  ];
  return forms.find((seconds) => seconds > 0 && seconds < LONGEST_REST) ?? 0;
}

/** Who names no zone is at home in China. */
function timeNamed(refusal: string): number {
  const [, day, time, zone = "+08:00"] = AT_A_TIME.exec(refusal) ?? [];
  return Date.parse(`${day}T${time}${/^[a-z]/i.test(zone) ? "Z" : zone}`);
}
