import { comparableText, isAiry, lowerCase, plainSign } from "./comparable-text";
import type { FindOptions } from "./finder";
import { plainParts } from "./look-alikes";
import { anyWordSign, escapedUnit, expressionOfWords, WORD_SIGN } from "./word-edges";

/** Here stand the signs that are read like others: wide and small ones, with accents, in circles, parts of letters. */
const RANGES = [
  [0xa0, 0x33ff],
  [0x6236, 0x6236],
  [0xf900, 0xffef],
  [0x1d400, 0x1d7ff],
  [0x1f100, 0x1f1ff],
  [0x2f800, 0x2fa1f],
] as const;

let otherForms: (readonly [form: string, parts: string])[] | undefined;

const partsOf = (form: string) => lowerCase(plainParts(form));

/** They are thousands, and which signs they are equal to is found out only for those that are asked for. */
function readOtherForms(): NonNullable<typeof otherForms> {
  const forms: NonNullable<typeof otherForms> = [];
  for (const [first, last] of RANGES) {
    for (let code = first; code <= last; code++) {
      const form = String.fromCodePoint(code);
      const parts = partsOf(form);
      if (parts !== form) forms.push([form, parts]);
    }
  }
  return forms;
}

interface Forms {
  /** The sign itself, and others that begin with it. */
  readonly beginning: readonly string[];
  /** Signs that have it further on, as "㎡" has the 2. */
  readonly later: readonly string[];
}

const known = new Map<string, Forms>();

function formsOf(sign: string, keepsCase = false): Forms {
  const key = keepsCase ? `=${sign}` : sign;
  let forms = known.get(key);
  if (!forms) {
    const parts = partsOf(sign);
    const equal = (otherForms ??= readOtherForms())
      .filter((other) => other[1].includes(parts))
      .map(([form]) => [form, keepsCase ? plainSign(form) : lowerCase(plainSign(form))] as const);
    const written = (isMeant: (plain: string) => boolean) =>
      equal.flatMap(([form, plain]) => (isMeant(plain) ? form : []));
    forms = {
      beginning: [
        ...new Set([sign, keepsCase ? sign : sign.toUpperCase(), ...written((plain) => plain.startsWith(sign))]),
      ],
      later: written((plain) => plain.includes(sign, 1)),
    };
    known.set(key, forms);
  }
  return forms;
}

/** All signs in which this one can stand. */
export function writtenForms(sign: string): string[] {
  const { beginning, later } = formsOf(sign);
  return [...beginning, ...later];
}

interface Spelling {
  keepsCase?: boolean;
  /** What may stand between two signs of the text, as an expression. */
  between(before: string, after: string): string;
  /** An expression that finds one of these signs, and maybe others. */
  anyOf?(signs: readonly string[]): string;
}

/** An expression that finds a comparable text however it is written, for who looks through too much to compare it. */
export function writtenPattern(comparable: string, { between, keepsCase, anyOf = anySign }: Spelling): string {
  const signs = Array.from(comparable);
  return signs
    .map((sign, index) => {
      const { beginning, later } = formsOf(sign, keepsCase);
      if (index === 0) return anyOf([...beginning, ...later]);
      const itself = later.length > 0 ? `(?:${anyOf(beginning)}|(?<=${anyOf(later)}))` : anyOf(beginning);
      return between(signs[index - 1]!, sign) + itself;
    })
    .join("");
}

/** For who finds nothing but expressions: one that finds what `createFinder` does. */
export function expressionFor(query: string, options: Partial<FindOptions> = {}): string {
  const { caseSensitive = false, wholeWord = false, regex = false } = options;
  if (regex) return wholeWord ? expressionOfWords(query) : query;
  const between = (before: string, after: string) =>
    isAiry(before) || isAiry(after) ? `(?:\\s|${UNSEEN})*` : `${UNSEEN}*`;
  const { text } = comparableText(query, caseSensitive);
  const words = text.split(/\s/).map((word) => writtenPattern(word, { between, keepsCase: caseSensitive }));
  const expression = words.join(`(?:\\s|${UNSEEN})+`) + `${UNSEEN}*`;
  return wholeWord ? asWholeWord(expression, text) : expression;
}

function asWholeWord(expression: string, sought: string): string {
  const signs = anyWordSign();
  const before = WORD_SIGN.test(sought[0] ?? "") ? `(?<!${signs}${UNSEEN}*)` : "";
  const after = WORD_SIGN.test(sought.at(-1) ?? "") ? `(?!${UNSEEN}*${signs})` : "";
  return `${before}(?:${expression})${after}`;
}

/** Accents that stand apart, and what says how a line may break. */
const UNSEEN = "[\\u0300-\\u036f\\u00ad\\u200b-\\u200f\\u2060-\\u2064\\ufeff\\ufe00-\\ufe0f]";

const escaped = (text: string) => text.replace(/[^]/g, escapedUnit);

/** Those with the same first half share it: so hundreds cost little more than one. */
function anySign(signs: readonly string[]): string {
  const ends = new Map<string, string>();
  for (const sign of signs) ends.set(sign.slice(0, -1), (ends.get(sign.slice(0, -1)) ?? "") + sign.slice(-1));
  const parts = Array.from(ends, ([half, its]) => `${escaped(half)}[${escaped(its)}]`);
  return parts.length === 1 ? parts[0]! : `(?:${parts.join("|")})`;
}
