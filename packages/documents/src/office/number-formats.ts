/** What the format of a cell adds to its number: the figure alone does not tell dollars from yuan, or 60% from 0.6. */

/** Another kind of signs each: quoted, escaped, room and filling, a currency, a colour, digits, a percent sign, the rest. */
const SIGNS =
  /"([^"]*)"|[\\!](.)|[_*].|\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|(General|G\/通用格式|[#0?.,]+)|(%)|([\s()+-])|(.)/gu;

const DURATION = /\[(h+|m+|s+)\]/i;

export const isDateFormat = (code: string): boolean =>
  !DURATION.test(code) && /[ydhs]|aaa/i.test(code.replace(/"[^"]*"|\[[^\]]*\]|\\.|General/g, ""));

export function dateText(days: number, firstDay = Date.UTC(1899, 11, 30)): string | undefined {
  const moment = new Date(firstDay + Math.round(days * 86_400) * 1000);
  if (Number.isNaN(moment.getTime())) return undefined;
  const [day, seconds = ""] = moment.toISOString().split(/[T.]/);
  const time = seconds.replace(/:00$/, "");
  if (days < 1) return time;
  return Number.isInteger(days) ? day : `${day} ${time}`;
}

/** As Excel counts: what lies behind the fifteenth digit is left over from calculating. */
export const exactNumber = (value: string | number): string => String(Number(Number(value).toPrecision(15)));

/** How to write numbers of this format with all their digits. Undefined when the figure alone says the same. */
export function numberWriter(code: string): ((value: number) => string) | undefined {
  if (DURATION.test(code)) return duration;
  const [section = ""] = code.split(";");
  if (/\[[<>=]/.test(section)) return undefined;
  let before = "";
  let after = "";
  let digits = "";
  let factor = 1;
  for (const [, quoted, escaped, currency, places, percent, room, other] of section.matchAll(SIGNS)) {
    if (other && !/[$¥￥€£]/.test(other)) return undefined;
    if (places && digits) return undefined;
    if (places) digits = places;
    if (percent) factor *= 100;
    const words = quoted ?? escaped ?? currency ?? percent ?? room ?? other ?? "";
    if (digits) after += words;
    else before += words;
  }
  factor /= 1000 ** /,*$/.exec(digits)![0].length;
  before = before.replace(/[\s()+-]/g, "");
  after = after.trim().replace(/^[()-]+|[()]+$/g, "");
  const width = /^00+$/.test(digits) ? digits.length : 0;
  if (!digits || (!before && !after && factor === 1 && width === 0)) return undefined;
  return (value) => {
    const figure = exactNumber(Math.abs(value) * factor).padStart(width, "0");
    return `${value < 0 ? "-" : ""}${before}${figure}${after}`;
  };
}

function duration(days: number): string {
  const seconds = Math.round(days * 86_400);
  const [minutes, rest] = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, "0"));
  return `${Math.floor(seconds / 3600)}:${minutes}${rest === "00" ? "" : `:${rest}`}`;
}
