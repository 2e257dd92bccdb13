/** A number as its cell shows it. */
import { dayOf, weekdayOf } from "./formulas/calendar";
import { shifted } from "./formulas/values";
import { inNumerals } from "./numerals";
import { isDateSection, sectionsOf, type Section, type Sign } from "./number-formats";

/** Undefined for what is not known here: fractions, powers of ten, and what cells show as ####. */
export function numberText(code: string, value: number | string, isFrom1904 = false): string | undefined {
  // The sections come from a cache that later calls share, so nothing below may change them.
  const sections = sectionsOf(code);
  if (typeof value === "string") return textIn(sections[3] ?? sections.find(hasText), value);
  const { section, shown } = chosen(sections, value);
  // A slash is plain in dates such as yyyy/m/d but makes a fraction of a number, so it only rules
  // out sections without dates. An unknown sign rules out both.
  if (section.signs.some(({ kind }) => /^(unknown|power|slash)$/.test(kind)) && !isDateSection(section))
    return undefined;
  if (section.signs.some(({ kind }) => kind === "unknown")) return undefined;
  if (isDateSection(section)) return dateIn(section, shown + (isFrom1904 ? 1462 : 0));
  // Takes value, not shown, so a negative number keeps its minus even in a section of its own.
  if (hasText(section)) return textIn(section, String(Number(value.toPrecision(15))));
  return figureIn(section, shown);
}

const hasText = ({ signs }: Section) => signs.some(({ kind }) => kind === "text");

const textIn = (section: Section | undefined, value: string): string =>
  section
    ? section.signs.map((sign) => ("text" in sign ? sign.text : sign.kind === "text" ? value : "")).join("")
    : value;

/** With its own section a negative number has no other sign than what stands there. */
function chosen(sections: readonly Section[], value: number): { section: Section; shown: number } {
  // The fourth section is for texts, so no number may land there.
  const numeric = sections.length > 1 ? sections.slice(0, 3) : sections;
  if (numeric.some(({ condition }) => condition)) {
    // Sections without a condition keep their usual role beside those that have one. In
    // '[>=10000]0!.0,"万";0' the number -5 fails the first, and the second of only two takes
    // whatever is left. It has no condition for negatives, so the minus stays.
    const usual = (place: number) => (place === 0 ? value > 0 : place === 1 && numeric.length > 2 ? value < 0 : true);
    const place = numeric.findIndex(({ condition }, index) => (condition ? condition.holds(value) : usual(index)));
    const section = numeric[place < 0 ? numeric.length - 1 : place]!;
    return { section, shown: section.condition?.isForNegatives ? Math.abs(value) : value };
  }
  // An empty second section counts too: in "0;;整" a negative number shows nothing at all.
  if (value < 0 && numeric[1]) return { section: numeric[1], shown: Math.abs(value) };
  return { section: (value === 0 && numeric[2]) || numeric[0]!, shown: value };
}

/**
 * Expects a value of 0 or more. 1.005 to 2 places is shifted to 100.5, rounded to 101 and cut into
 * "1.01"; multiplying would give less than 100.5 and so "1.00". The padding keeps a digit before
 * the point: 5 becomes "005", then "0.05".
 */
function rounded(value: number, places: number): string {
  const signs = BigInt(Math.round(shifted(value, places)))
    .toString()
    .padStart(places + 1, "0");
  return places > 0 ? `${signs.slice(0, -places)}.${signs.slice(-places)}` : signs;
}

function figureIn(section: Section, value: number): string | undefined {
  const { signs, numerals } = section;
  // A format such as "[DBNum2]" has no digits to fill, so it counts as General, and the number is
  // put behind its other signs.
  const isGeneral =
    signs.some(({ kind }) => kind === "general") || (numerals && !signs.some(({ kind }) => kind === "digit"));
  const figure = Math.abs(value);
  if (figure >= 1e15) return undefined;
  if (isGeneral) {
    // Cells show eleven signs at most.
    if (!numerals && figure >= 1e11) return undefined;
    // Below 1 the zero before the point takes up a sign, which leaves ten digits. Turning the text
    // back into a number drops zeros at the end.
    const text = String(Number(figure.toPrecision(numerals ? 15 : figure < 1 ? 10 : 11)));
    if (text.includes("e")) return undefined;
    const written = numerals ? inNumerals(text, numerals) : text;
    const words = signs.some(({ kind }) => kind === "general") ? signs : [...signs, { kind: "general" } as const];
    return (value < 0 ? "-" : "") + words.map((sign) => (sign.kind === "general" ? written : wordsOf(sign))).join("");
  }

  // Digits are kept by their place among the signs, so words may stand between them. In '0!.0,"万"'
  // the escaped point is a word and both digits are whole ones: 123,456 loses a thousand to the
  // comma, rounds to 123, and is shared out as 12 and 3, giving "12.3万".
  const digits = signs.flatMap((sign, place) => (sign.kind === "digit" ? [place] : []));
  const point = signs.findIndex(({ kind }) => kind === "point");
  const [whole, rest] = [
    digits.filter((place) => point < 0 || place < point),
    digits.filter((place) => point >= 0 && place > point),
  ];
  const lastDigit = digits.at(-1) ?? -1;
  const commas = signs.flatMap((sign, place) => (sign.kind === "comma" ? [place] : []));
  const isGrouped = commas.some((place) => place < (whole.at(-1) ?? -1) && place > (whole[0] ?? 0));
  // Behind the last digit, or before the point, each comma leaves out a thousand.
  const scaling = commas.filter(
    (place) => place > lastDigit || (point >= 0 && place < point && place > (whole.at(-1) ?? -1)),
  );
  const percents = signs.filter(({ kind }) => kind === "percent").length;
  const scaled = (figure * 100 ** percents) / 1000 ** scaling.length;
  // Percent signs may have carried the figure past the limit that was checked above.
  if (scaled >= 1e15) return undefined;

  const [before = "", after = ""] = rounded(scaled, rest.length).split(".");
  const texts = new Map<number, string>();
  // A lone zero is dropped so that each placeholder decides what stands there: "0", a blank for
  // "?", or nothing for "#".
  let left = before === "0" ? "" : before;
  // Digits are dealt out from the right, one to each place, and the first place takes all that
  // remain. No digit is lost when the number is longer than its format.
  for (const place of whole.toReversed()) {
    const isFirst = place === whole[0];
    const taken = isFirst ? left : left.slice(-1);
    left = isFirst ? "" : left.slice(0, -1);
    texts.set(place, taken || emptyDigit(signs[place]!));
  }
  if (isGrouped) group(whole, texts);
  // Zeros at the end are left to the placeholders: 1.5 in "0.0#" has "50" behind the point, and
  // "#" writes nothing for the 0.
  const used = after.replace(/0+$/, "").length;
  for (const [index, place] of rest.entries()) {
    texts.set(place, index < used ? after[index]! : emptyDigit(signs[place]!));
  }
  // Judged after rounding, so that -0.001 in "0.00" is "0.00" without a minus.
  const isZero = !/[1-9]/.test(before + after);
  const runs: string[] = [];
  // Words are fenced by \0, so after the split the even parts are digits and the odd ones words.
  // Signs that write nothing leave an empty fence, which is removed; otherwise the comma of
  // "#,##0" would cut one number into several numerals.
  for (const [place, sign] of signs.entries()) {
    if (sign.kind === "digit") runs.push(texts.get(place) ?? "");
    else if (sign.kind === "point") runs.push(whole.length === 0 ? `${before === "0" ? "" : before}.` : ".");
    else runs.push(`\0${wordsOf(sign)}\0`);
  }
  // Only digits become numerals, not those of the words between them.
  const text = runs.join("").replaceAll("\0\0", "").split("\0");
  const written = text
    .map((part, index) => (index % 2 === 0 && numerals && part ? inNumerals(part, numerals) : part))
    .join("");
  return value < 0 && !isZero ? `-${written}` : written;
}

const emptyDigit = (sign: Sign) =>
  "text" in sign && sign.text === "0" ? "0" : "text" in sign && sign.text === "?" ? " " : "";

/**
 * The count runs on from place to place, since the first may hold several digits: with 1234567 in
 * "#,##0" the places hold 1234, 5, 6 and 7, and the first becomes "1,234,".
 */
function group(places: readonly number[], texts: Map<number, string>): void {
  let behind = 0;
  for (const place of places.toReversed()) {
    const text = texts.get(place)!;
    texts.set(
      place,
      [...text].reduceRight((sum, digit) => (behind++ % 3 === 0 && behind > 1 ? `${digit},${sum}` : digit + sum), ""),
    );
  }
}

const wordsOf = (sign: Sign): string =>
  sign.kind === "words" ? sign.text : sign.kind === "percent" ? "%" : sign.kind === "room" ? " " : "";

const MONTHS = "January February March April May June July August September October November December".split(" ");
const DAYS = "Sunday Monday Tuesday Wednesday Thursday Friday Saturday".split(" ");

function dateIn({ signs, numerals, isChinese }: Section, serial: number): string | undefined {
  const isElapsed = signs.some(({ kind }) => kind === "elapsed");
  // Only elapsed time can be negative; it is worked out without its sign, which is put in front at
  // the end.
  if (serial < 0 && !isElapsed) return undefined;
  const places = signs.filter(({ kind }) => kind === "digit").length;
  const parts = signs.filter((sign) => sign.kind === "date" || sign.kind === "elapsed");
  const exactly = Math.abs(serial) * 86_400;
  // Seconds are rounded, and whoever does not see them sees whole minutes.
  const hasSeconds = parts.some(({ text }) => text.startsWith("s"));
  // Rounding comes before the split into parts, so 59.96 seconds with one place carry into the
  // next minute instead of showing 60.0. The small addition keeps a time that calculating left
  // just under its minute from losing that minute.
  const total = hasSeconds ? Number(exactly.toFixed(places)) : Math.floor(exactly + 0.0001);
  const [{ year, month, day }, weekday] = [dayOf(total / 86_400), weekdayOf(total / 86_400)];
  const seconds = total % 86_400;
  const isHalf = signs.some(({ kind }) => kind === "halfDay");
  const hour = Math.floor(seconds / 3600);
  const shownHour = isHalf ? hour % 12 || 12 : hour;
  const number = (value: number, width = 1) => {
    const text = String(value).padStart(width, "0");
    return numerals ? inNumerals(text, numerals, true) : text;
  };

  function partText(sign: (typeof parts)[number]): string {
    const { kind, text } = sign;
    const width = text.length;
    const letter = text[0]!;
    if (kind === "elapsed") {
      const size = { h: 3600, m: 60, s: 1 }[letter]!;
      return String(Math.floor(total / size)).padStart(width, "0");
    }
    // "m" is a minute right behind hours or right before seconds, whatever words stand between.
    // The sign is found by identity, so every date sign has to be an object of its own.
    const place = parts.indexOf(sign);
    const isMinute =
      letter === "m" &&
      width < 3 &&
      (/^h/.test(parts[place - 1]?.text ?? "") || /^s/.test(parts[place + 1]?.text ?? ""));
    if (letter === "y" || letter === "e") {
      const written = width > 2 || letter === "e" ? String(year) : String(year % 100).padStart(2, "0");
      // Years are read digit by digit: 二〇二六, not 二千〇二十六.
      return numerals ? [...written].map((sign) => inNumerals(sign, numerals)).join("") : written;
    }
    if (isMinute) return number(Math.floor(seconds / 60) % 60, width);
    if (letter === "m") return width < 3 ? number(month, width) : monthName(month, width, isChinese);
    if (letter === "a") return (width > 3 ? "星期" : "") + "日一二三四五六"[weekday]!;
    if (letter === "d" && width > 2) {
      if (isChinese) return (width > 3 ? "星期" : "周") + "日一二三四五六"[weekday]!;
      return width > 3 ? DAYS[weekday]! : DAYS[weekday]!.slice(0, 3);
    }
    return number({ d: day, h: shownHour, s: Math.floor(seconds % 60) }[letter]!, width);
  }

  const text = signs.map((sign) => {
    if (sign.kind === "date" || sign.kind === "elapsed") return partText(sign);
    if (sign.kind === "halfDay") return sign.text.split("/")[hour < 12 ? 0 : 1]!;
    if (sign.kind === "slash") return "/";
    if (sign.kind === "comma") return ",";
    // The point writes the whole fraction of the second, which is why the digits behind it write
    // nothing.
    if (sign.kind === "point") return places > 0 ? (seconds % 1).toFixed(places).slice(1) : ".";
    if (sign.kind === "digit") return "";
    return wordsOf(sign);
  });
  return (serial < 0 ? "-" : "") + text.join("");
}

/**
 * Expects three letters or more. For December, three give "Dec" or "12月", four "December" or
 * "十二月", and five "D" or again "十二月".
 */
function monthName(month: number, width: number, isChinese: boolean): string {
  if (isChinese) return `${width > 3 ? inNumerals(String(month), 1, true) : month}月`;
  const name = MONTHS[month - 1]!;
  return width === 3 ? name.slice(0, 3) : width === 5 ? name[0]! : name;
}
