/*
 * Measures, searches, cuts and joins texts, and turns numbers into texts and back. Functions in
 * the first table get their first argument as text and convert the others themselves, with
 * `textOf` or `counted`. Places begin at 1 in formulas and are lowered by one where JavaScript
 * counts from 0. A count or place that is too small becomes #VALUE!, while codes and formats
 * without one certain answer throw `Unsure`.
 */
import { numberText } from "../../number-text";
import { catching, type Argument } from "../lists";
import { exact, fault, Fault, isTrue, numberIn, numberOf, textOf, Unsure, type Value } from "../values";
import { allOf, ofValues, valuesIn, type Works } from "./given";
import { likeness } from "./conditional";

/** A count or place, beginning at `least`. */
function counted(value: Value, least: number): number {
  // Fractions are cut off before the check: 0.9 is no valid place when `least` is 1, but -0.5
  // passes as a count of 0.
  const count = Math.trunc(numberOf(value));
  if (count < least) throw fault("#VALUE!");
  return count;
}

const joined = (given: readonly Argument[]) => valuesIn(given).map(textOf).join("");

/**
 * The answer counts from the start of the text, not from `from`: "b" in "abcb" from 3 is found at
 * 4. In an empty text nothing is ever found, not even an empty text.
 */
function placeIn(text: string, from: number, isThere: (rest: string) => boolean): number {
  for (let place = from; place <= text.length; place++) if (isThere(text.slice(place - 1))) return place;
  throw fault("#VALUE!");
}

/** In China a programs' byte is half a character: their functions count Chinese ones twice. */
const bytesOf = (text: string) => [...text].reduce((sum, sign) => sum + (sign > "\u00ff" ? 2 : 1), 0);

function replaced(text: string, old: string, next: string, wanted?: number): string {
  // `replaceAll` would otherwise put `next` between all characters.
  if (old === "") return text;
  // Given as a function, `next` is taken literally; as a string, signs such as `$&` in it would be
  // read as patterns.
  if (wanted === undefined) return text.replaceAll(old, () => next);
  let seen = 0;
  // Other finds are put back unchanged, so a `wanted` beyond the last one leaves the text as it
  // was.
  return text.replaceAll(old, (found) => (++seen === wanted ? next : found));
}

export const texts: Works = {
  ...allOf(
    (work: (text: string, ...others: Value[]) => Value) =>
      ofValues((first = null, ...others) => work(textOf(first), ...others)),
    {
      LEN: (text) => text.length,
      LENB: bytesOf,
      LEFT: (text, count = 1) => text.slice(0, counted(count, 0)),
      // A count longer than the text would give a negative start, which `slice` takes from the
      // end: "abc" with 5 would lose its "a".
      RIGHT: (text, count = 1) => text.slice(Math.max(0, text.length - counted(count, 0))),
      MID: (text, from = null, count = null) => text.substr(counted(from, 1) - 1, counted(count, 0)),
      UPPER: (text) => text.toUpperCase(),
      LOWER: (text) => text.toLowerCase(),
      // A letter is raised when no letter stands before it, so "it's" becomes "It'S".
      PROPER: (text) => text.toLowerCase().replace(/(?<!\p{L})\p{L}/gu, (letter) => letter.toUpperCase()),
      // Only spaces are removed; tabs and line breaks stay.
      TRIM: (text) => text.replace(/^ +| +$/g, "").replace(/ +/g, " "),
      CLEAN: (text) => [...text].filter((sign) => sign >= " ").join(""),
      REPT: (text, count = null) => text.repeat(counted(count, 0)),
      FIND: (sought, text = null, from = 1) =>
        placeIn(textOf(text), counted(from, 1), (rest) => rest.startsWith(sought)),
      SEARCH(sought, text = null, from = 1) {
        // `placeIn` tests all the rest of the text, so the added `*` lets anything follow what is
        // sought.
        const isLike = likeness(`${sought}*`);
        return placeIn(textOf(text), counted(from, 1), isLike);
      },
      SUBSTITUTE: (text, old = null, next = null, wanted) =>
        replaced(text, textOf(old), textOf(next), wanted === undefined ? undefined : counted(wanted, 1)),
      REPLACE(text, from = null, count = null, next = null) {
        const place = counted(from, 1) - 1;
        // "abcdef" from 2, count 3, with "X" keeps "a" and "ef": "aXef".
        return text.slice(0, place) + textOf(next) + text.slice(place + counted(count, 0));
      },
      EXACT: (text, other = null) => text === textOf(other),
      CODE(text) {
        if (!text) throw fault("#VALUE!");
        if (text.charCodeAt(0) > 127) throw new Unsure("Chinese characters have other codes there.");
        return text.charCodeAt(0);
      },
      // An empty text has no code point. A character made of two units gives one number here,
      // though `LEN` counts it as 2.
      UNICODE: (text) => text.codePointAt(0) ?? fault("#VALUE!"),
    },
  ),
  CHAR: ofValues((code = null) => {
    const number = counted(code, 1);
    if (number > 127) throw new Unsure("These codes have another meaning on each system.");
    return String.fromCharCode(number);
  }),
  UNICHAR: ofValues((code = null) => String.fromCodePoint(counted(code, 1))),
  CONCATENATE: joined,
  CONCAT: joined,
  TEXTJOIN([between, skipsEmpty, ...parts]) {
    const words = valuesIn(parts).map(textOf);
    // The setting is read only when a word is empty; other words stay in any case.
    return words.filter((word) => word || !isTrue(skipsEmpty!.value())).join(textOf(between!.value()));
  },
  TEXT: ofValues((value = null, format = null) => {
    if (value instanceof Fault) throw value;
    const code = textOf(format);
    // A text that reads as a number is taken for one.
    const number = typeof value === "string" ? catching(() => numberIn(value)) : Number(value);
    // A fault caught above is no number either, so such a text is formatted as text.
    const text = typeof number === "number" ? numberText(code, number) : numberText(code, String(value));
    if (text === undefined) throw new Unsure(`This format is not known: ${code}`);
    return text;
  }),
  FIXED: ofValues((value = null, digits = 2, isPlain = false) => {
    const places = Math.trunc(numberOf(digits));
    // Two digits give "#,##0.00", and "0.00" when plain. Negative digits add no places here and
    // end in #VALUE! below.
    const format = `${isTrue(isPlain) ? "" : "#,##"}0${places > 0 ? `.${"0".repeat(places)}` : ""}`;
    return (places >= 0 && numberText(format, numberOf(value))) || fault("#VALUE!");
  }),
  VALUE: ofValues((value = null) => (typeof value === "string" && !value.trim() ? fault("#VALUE!") : numberOf(value))),
  T: ofValues((value = null) => (typeof value === "string" ? value : "")),
  N: ofValues((value = null) => (value instanceof Fault ? value : typeof value === "string" ? 0 : Number(value))),
  NUMBERSTRING: ofValues((value = null, kind = 1) => {
    const number = exact(numberOf(value));
    // Kinds begin at 1, the list at 0.
    const text = numberText(["[DBNum1]0", "[DBNum2]0"][numberOf(kind) - 1] ?? "", number);
    if (!text) throw new Unsure("This way to write numbers is not known.");
    return text;
  }),
};
