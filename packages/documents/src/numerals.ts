/*
 * Turns a counted number into the text set before a paragraph, choosing by format. A format
 * without a branch of its own, and circled numbers past 20, fall through to plain digits at the
 * end.
 */
import { inNumerals } from "@riziro/shared/workbooks";

/** By the names that Word has for them. */
export type NumberFormat =
  | "decimal"
  | "upperRoman"
  | "lowerRoman"
  | "upperLetter"
  | "lowerLetter"
  | "chineseCounting"
  | "chineseLegalSimplified"
  | "decimalEnclosedCircle"
  | "decimalZero"
  | "bullet"
  | "none";

/** The number before a paragraph, such as 第三条. */
export function numeral(number: number, format: NumberFormat = "decimal"): string {
  if (format === "none") return "";
  if (format === "upperRoman" || format === "lowerRoman") {
    return format === "upperRoman" ? roman(number) : roman(number).toLowerCase();
  }
  if (format === "upperLetter" || format === "lowerLetter") {
    return String.fromCharCode((format === "upperLetter" ? 64 : 96) + (((number - 1) % 26) + 1));
  }
  // The sign for 1 is 0x2460 and the unbroken row ends at 20, so 3 gives 0x2462, which is ③.
  if (format === "decimalEnclosedCircle" && number <= 20) return String.fromCharCode(0x2460 + number - 1);
  if (format === "chineseCounting") return inNumerals(String(number), 1, true).replaceAll("〇", "零");
  if (format === "chineseLegalSimplified") return inNumerals(String(number), 2);
  return format === "decimalZero" && number < 10 ? `0${number}` : String(number);
}

function roman(number: number): string {
  // The order matters: larger values come first and pairs such as IV before their smaller signs,
  // so 14 gives X, then IV. Zero gives an empty text.
  const signs = { M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 };
  let [text, left] = ["", number];
  for (const [sign, value] of Object.entries(signs)) for (; left >= value; left -= value) text += sign;
  return text;
}
