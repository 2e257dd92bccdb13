/** What stands in cells, and what formulas make of it when they need another kind. */
import { serialOf } from "./calendar";

/** The codes that cells show: #N/A, #DIV/0! … There is one of each. */
export class Fault extends Error {}

const faults = new Map<string, Fault>();

export function fault(code: string): Fault {
  if (!faults.has(code)) faults.set(code, new Fault(code));
  return faults.get(code)!;
}

/** Thrown where the exact result is not known here. No result is better than a wrong one. */
export class Unsure extends Error {}

export type Value = number | string | boolean | Fault | null;
export type Rows = readonly (readonly Value[])[];

/** As spreadsheets do, with 15 digits: what lies behind them is left over from calculating. */
export const exact = (value: number): number => Number(value.toPrecision(15));

/** The number with its point moved: 1.005 by 2 is 100.5, which 1.005 * 100 is not. */
export function shifted(value: number, places: number): number {
  const [digits, power] = exact(value).toExponential().split("e");
  return exact(Number(`${digits}e${Number(power) + places}`));
}

export function numberOf(value: Value): number {
  if (value instanceof Fault) throw value;
  if (typeof value !== "string") return Number(value);
  const number = numberIn(value);
  if (number === undefined) throw fault("#VALUE!");
  return number;
}

export function textOf(value: Value): string {
  if (value instanceof Fault) throw value;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  if (typeof value !== "number") return value ?? "";
  const text = String(exact(value));
  if (text.includes("e")) throw new Unsure("Very large and small numbers are written otherwise.");
  return text;
}

export function isTrue(value: Value): boolean {
  if (value instanceof Fault) throw value;
  if (typeof value !== "string") return Boolean(value);
  if (!/^(true|false)$/i.test(value)) throw fault("#VALUE!");
  return value.toUpperCase() === "TRUE";
}

const AMOUNT = /^([-+]?)[¥￥$]?([-+]?)(\d{1,3}(?:,\d{3})+|\d*)(\.\d*)?(e[-+]?\d+)?(%?)$/i;
const DATE = /^(\d{4})(?:([-/])(\d{1,2})\2(\d{1,2})|年(\d{1,2})月(\d{1,2})日)(?: +(.+))?$/;
const TIME = /^(\d{1,4}):(\d\d)(?::(\d\d))?$/;

/** What a text counts as: "1,200", "12%", "2026-1-5", "8:30". Undefined for mere words. */
export function numberIn(text: string): number | undefined {
  const written = text.trim();
  const [, sign = "", second = "", whole = "", rest = "", power = "", percent] = AMOUNT.exec(written) ?? [];
  if (/\d/.test(whole + rest)) {
    const amount = Number(`${whole.replaceAll(",", "") || 0}${rest === "." ? "" : rest}${power}`);
    return (amount * (sign + second === "-" ? -1 : 1)) / (percent ? 100 : 1);
  }
  const [, year, , month, day, chineseMonth, chineseDay, clock] = DATE.exec(written) ?? [];
  if (year) {
    const date = serialOf(Number(year), Number(month ?? chineseMonth), Number(day ?? chineseDay));
    const time = clock === undefined ? 0 : numberIn(clock);
    return time === undefined || time >= 1 ? undefined : date + time;
  }
  const [, hours, minutes, seconds = 0] = TIME.exec(written) ?? [];
  if (hours) return (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400;
  // "1-2" is a day of this year, "3月" may be one.
  if (/^[\d\s:./年月日时分秒-]*\d[\d\s:./年月日时分秒apm上下午-]*$/i.test(written))
    throw new Unsure("This may be a date.");
  return undefined;
}

const rank = (value: Value) => (typeof value === "number" ? 0 : typeof value === "string" ? 1 : 2);
const byPronunciation = new Intl.Collator("zh-CN");
const isChinese = (sign: string) => /^\p{Script=Han}$/u.test(sign);
const isPlain = (sign: string) => /^[\d a-z]$/.test(sign);

/** Below, equal or above 0. Numbers stand before texts, and those before truths; an empty cell is whatever it meets. */
export function compare(left: Value, right: Value): number {
  if (left instanceof Fault) throw left;
  if (right instanceof Fault) throw right;
  if (left === null || right === null) {
    const other = left ?? right;
    if (other === null) return 0;
    const none = typeof other === "string" ? "" : typeof other === "number" ? 0 : false;
    return left === null ? compare(none, other) : compare(other, none);
  }
  if (rank(left) !== rank(right)) return rank(left) - rank(right);
  if (typeof left !== "string" || typeof right !== "string") return exact(Number(left)) - exact(Number(right));
  const [first, second] = [left.toLowerCase(), right.toLowerCase()];
  if (first === second) return 0;
  return orderOfTexts(first, second);
}

/** The first signs that differ decide: digits stand before letters, those before Chinese characters. */
function orderOfTexts(first: string, second: string): number {
  const [signs, others] = [Array.from(first), Array.from(second)];
  const place = signs.findIndex((sign, index) => sign !== others[index]);
  const [sign, other] = [signs[place], others[place]];
  if (sign === undefined) return -1;
  if (other === undefined) return 1;
  if (isChinese(sign) && isChinese(other)) return byPronunciation.compare(sign, other);
  if (isPlain(sign) && isPlain(other)) return sign < other ? -1 : 1;
  if (isChinese(sign) && isPlain(other)) return 1;
  return isPlain(sign) && isChinese(other) ? -1 : Number.NaN;
}

/** For "<" and its like, where an order has to be known. */
export function order(left: Value, right: Value): number {
  const result = compare(left, right);
  if (Number.isNaN(result)) throw new Unsure("These texts have no order that is known here.");
  return result;
}
