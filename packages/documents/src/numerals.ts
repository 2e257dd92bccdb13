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
  if (format === "decimalEnclosedCircle" && number <= 20) return String.fromCharCode(0x2460 + number - 1);
  if (format === "chineseCounting") return chinese(number, "零一二三四五六七八九", "十百千").replace(/^一十/, "十");
  if (format === "chineseLegalSimplified") return chinese(number, "零壹贰叁肆伍陆柒捌玖", "拾佰仟");
  return format === "decimalZero" && number < 10 ? `0${number}` : String(number);
}

function chinese(number: number, digits: string, units: string): string {
  if (number > 9999) return String(number);
  const places = [...String(number)].map((digit, index, all) => {
    const unit = units[all.length - index - 2] ?? "";
    return digit === "0" ? digits[0]! : digits[Number(digit)]! + unit;
  });
  const zero = digits[0]!;
  return places
    .join("")
    .replace(new RegExp(`${zero}+`, "g"), zero)
    .replace(new RegExp(`(.)${zero}$`), "$1");
}

function roman(number: number): string {
  const signs = { M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 };
  let [text, left] = ["", number];
  for (const [sign, value] of Object.entries(signs)) for (; left >= value; left -= value) text += sign;
  return text;
}
