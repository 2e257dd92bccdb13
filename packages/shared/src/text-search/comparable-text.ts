import { plainParts } from "./look-alikes";

/** From where to where, in UTF-16 units. */
export type TextPlace = readonly [from: number, to: number];

/**
 * A text without what does not count when texts are compared: the width of signs, accents, case, letters that only look
 * like others, and blanks: beside Chinese there are none, and elsewhere many are as one.
 */
export interface ComparableText {
  readonly text: string;
  /** Where in the text as it was written this part of the comparable one stands. */
  placeOf(from: number, to: number): TextPlace;
}

/** Signs that may have to be read in another way; all others are Latin or Chinese, and stand for themselves. */
const UNCERTAIN = /\s+|[^]?\p{M}+|[^\x21-\x7e\u4e00-\u9fff\s]|戶/gu;
const ACCENTS = /[\u0300-\u036f]/g;
/** They say how a line may break, in which direction it goes, or in which colours a sign is drawn. */
const UNSEEN = /[\u00ad\u200b-\u200f\u2060-\u2064\ufeff]|\p{Variation_Selector}/gu;

const knownSigns = new Map<string, string>();
const MOST_KNOWN = 20_000;

export function plainSign(sign: string): string {
  let plain = knownSigns.get(sign);
  if (plain === undefined) {
    const signs = plainParts(sign).replace(ACCENTS, "").replace(UNSEEN, "");
    plain = signs.normalize("NFC").replace(/\s/g, "");
    if (knownSigns.size > MOST_KNOWN) knownSigns.clear();
    knownSigns.set(sign, plain);
  }
  return plain;
}

/** Chinese and Japanese are written without blanks. What stands between them is air, or the end of a line. */
export const isAiry = (sign: string): boolean =>
  (sign >= "\u4e00" && sign <= "\u9fff") || /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]/u.test(sign);

/** What stands in the place of an empty line: nobody looks for it, so nothing is found over it. */
const BORDER = "\n";

function betweenSigns(before: string, blank: string, after: string): string {
  if (/\n[^\S\n]*\n/.test(blank)) return BORDER;
  return isAiry(before) || isAiry(after) ? "" : " ";
}

export function comparableText(written: string, keepsCase = false): ComparableText {
  /** Parts that are not as long as they were: from where to where they stand, here and in the written text. */
  const changed: (readonly [from: number, to: number, writtenFrom: number, writtenTo: number])[] = [];
  const pieces: string[] = [];
  let length = 0;
  let end = 0;
  let blank: RegExpExecArray | undefined;

  function put(signs: string, from: number, to: number): void {
    if (signs.length !== to - from) changed.push([length, length + signs.length, from, to]);
    if (!signs) return;
    pieces.push(signs);
    length += signs.length;
  }
  function add(signs: string, from: number, to: number): void {
    if (blank) {
      const between = betweenSigns(lastSign(pieces.at(-1)!), blank[0], String.fromCodePoint(signs.codePointAt(0)!));
      changed.push([length, length + between.length, blank.index, from]);
      if (between) pieces.push(between);
      length += between.length;
      blank = undefined;
    }
    put(signs, from, to);
  }

  for (const found of written.matchAll(UNCERTAIN)) {
    const { 0: sign, index } = found;
    if (index > end) add(written.slice(end, index), end, index);
    end = index + sign.length;
    if (/^\s/.test(sign)) {
      if (length > 0) blank ??= found;
      else put("", index, end);
      continue;
    }
    const plain = plainSign(sign);
    if (plain) add(plain, index, end);
    else if (!blank) put("", index, end);
  }
  if (end < written.length) add(written.slice(end), end, written.length);

  /** The last changed part that begins at or before this place. */
  function partAt(place: number): (typeof changed)[number] | undefined {
    let [low, high] = [0, changed.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (changed[middle]![0] <= place) low = middle + 1;
      else high = middle;
    }
    return changed[low - 1];
  }
  function signAt(place: number): TextPlace {
    const [from, to, writtenFrom, writtenTo] = partAt(place) ?? [0, 0, 0, 0];
    if (place < to && place >= from) return [writtenFrom, writtenTo];
    const its = writtenTo + place - to;
    return [its, its + 1];
  }
  const text = pieces.join("");
  return {
    text: keepsCase ? text : lowerCase(text),
    placeOf: (from, to) => [signAt(from)[0], signAt(to - 1)[1]],
  };
}

function lastSign(text: string): string {
  const isHalf = text.charCodeAt(text.length - 1) >> 10 === 0x37;
  return text.slice(isHalf ? -2 : -1);
}

/** As long as the text was. */
export const lowerCase = (text: string): string => text.toLowerCase().replaceAll("ς", "σ");
