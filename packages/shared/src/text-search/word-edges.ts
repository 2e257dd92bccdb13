/** A letter or number of a script that writes its words apart: only there does a word end. */
export const WORD_SIGN = /^[\p{L}\p{M}\p{N}_]$(?<![\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}])/u;

/** One sign by its number, so that it means itself in every expression. */
export const escapedUnit = (unit: string): string => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`;

let known: string | undefined;

/** The signs of words, for expressions that know no properties of Unicode. */
export const anyWordSign = (): string => (known ??= readWordSigns());

function readWordSigns(): string {
  const signs = Array.from({ length: 0x1_0000 }, (_, code) => String.fromCharCode(code));
  const isOne = (sign: string | undefined) => sign !== undefined && WORD_SIGN.test(sign);
  const firsts = signs.filter((sign, code) => isOne(sign) && !isOne(signs[code - 1]));
  const lasts = signs.filter((sign, code) => isOne(sign) && !isOne(signs[code + 1]));
  return `[${firsts.map((first, index) => `${escapedUnit(first)}-${escapedUnit(lasts[index]!)}`).join("")}]`;
}

/** What somebody's own expression finds, where it tears no word apart. Its own "\\b" knows English words only. */
export function expressionOfWords(expression: string): string {
  const edge = `(?:(?<!${anyWordSign()})|(?!${anyWordSign()}))`;
  return `${edge}(?:${expression})${edge}`;
}
