/** Functions that take the cells for which conditions hold. */
import { forEach, type Argument, type Result, type Surroundings } from "../lists";
import type { Area } from "../parse";
import { compare, exact, fault, Fault, numberIn, order, Unsure, type Rows, type Value } from "../values";
import { need, type Works } from "./given";

type Test = (value: Value) => boolean;

/** "*" stands for any signs and "?" for one. */
export function likeness(pattern: string): (text: string) => boolean {
  // A tilde takes the sign after it literally: "a~*b*" becomes a\*b.* and finds texts that begin
  // with "a*b". All other signs with a meaning in expressions are escaped.
  const signs = pattern.replaceAll(/~?[*?]|~~|[\\^$.|+()[\]{}]/g, (sign) =>
    sign === "*" ? ".*" : sign === "?" ? "." : `\\${sign.at(-1)}`,
  );
  // The whole text has to match, capitals do not matter, and "*" also runs across line breaks.
  const like = new RegExp(`^${signs}$`, "is");
  return (text) => like.test(text);
}

function isNumber(text: string): number | undefined {
  // Spreadsheets take the number of an identity card for the one of another that begins alike.
  if (/^\s*\d{16,}\s*$/.test(text)) throw new Unsure("This number has more digits than spreadsheets compare.");
  return numberIn(text);
}

function testOf(condition: Value): Test {
  if (condition instanceof Fault) throw new Unsure("Cells with errors are not counted here.");
  if (typeof condition === "boolean") return (value) => value === condition;
  // The signs of two characters stand first, or "<=5" would be read as "<" and "=5". An empty
  // condition is read as "0" and so looks for zeros, not for empty cells.
  const [, sign = "", wanted = ""] = /^(<>|>=|<=|=|>|<)?(.*)$/s.exec(String(condition ?? 0))!;
  if (wanted === "") {
    if (sign === "") return (value) => value === null || value === "";
    if (sign !== "=" && sign !== "<>") throw new Unsure("There is nothing to compare with.");
    // With "=" alone only empty cells hold, and with "<>" alone all others, among them those with
    // an empty text.
    return (value) => (value === null) === (sign === "=");
  }
  const number = typeof condition === "number" ? condition : isNumber(wanted);
  if (sign === "" || sign === "=" || sign === "<>") {
    // Patterns are for texts; a condition that reads as a number is compared as one.
    const isLike = number === undefined ? likeness(wanted) : undefined;
    const isSame: Test = (value) => {
      if (typeof value === "string") return isLike ? isLike(value) : isNumberLike(value, number!);
      return typeof value === "number" && number !== undefined && exact(value) === exact(number);
    };
    // Being the plain opposite, "<>5" also holds for empty cells, texts and errors.
    return sign === "<>" ? (value) => !isSame(value) : isSame;
  }
  const limit = number ?? wanted;
  return (value) => {
    // Without this, texts and empty cells would be put in order against numbers: ">5" holds for
    // numbers alone, and ">m" for texts alone.
    if (typeof value !== typeof limit) return false;
    const place = order(value, limit);
    return sign[0] === ">" ? place > 0 || (sign === ">=" && place === 0) : place < 0 || (sign === "<=" && place === 0);
  };
}

/**
 * A text cell counts as a number only if it is made of digits, spaces and the signs listed, so
 * "1e3" does not equal 1000 here.
 */
const isNumberLike = (text: string, number: number) =>
  /^[\s\d.,%+-]+$/.test(text) && exact(isNumber(text) ?? Number.NaN) === exact(number);

/** The places at which all conditions hold; each is a range and what is to stand there. */
function placesWhere(ranges: readonly Rows[], conditions: readonly Value[]): number[] {
  // Ranges are laid out row by row and only their number of cells is compared, so two rows of
  // three fit three rows of two. At least one range must be given, which `withConditions` sees to.
  const lists = ranges.map((rows) => rows.flat());
  if (lists.some(({ length }) => length !== lists[0]!.length)) throw fault("#VALUE!");
  let places = [...lists[0]!.keys()];
  for (const [index, list] of lists.entries()) {
    const holds = testOf(conditions[index] ?? null);
    // Each condition looks only at the places that the ones before it have left.
    places = places.filter((place) => holds(list[place]!));
  }
  return places;
}

/** `first` arguments come before the pairs of ranges and conditions. */
function withConditions(first: 0 | 1, answer: (places: readonly number[], cells: readonly Value[]) => Value) {
  return (given: readonly Argument[]): Result => {
    const pairs = given.slice(first);
    const ranges = pairs.filter((_, index) => index % 2 === 0).map((one) => one.rows());
    // Conditions are taken with `each`, so that a list of them gives a list of answers, while the
    // ranges they look at stay whole.
    const conditions = pairs.filter((_, index) => index % 2 === 1).map((one) => one.each());
    const cells = first ? need(given, 0).rows().flat() : [];
    if (ranges.length === 0 || (first && cells.length !== ranges[0]!.flat().length)) throw fault("#VALUE!");
    return forEach(conditions, (values) => answer(placesWhere(ranges, values), cells));
  };
}

/**
 * An error counts only if its place was chosen; elsewhere in the range it does no harm. Texts,
 * truths and empty cells are passed over.
 */
function numbersAt(places: readonly number[], cells: readonly Value[]): number[] {
  return places.flatMap((place) => {
    const value = cells[place]!;
    if (value instanceof Fault) throw value;
    return typeof value === "number" ? [value] : [];
  });
}

const total = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);

function mean(numbers: readonly number[]): number {
  if (numbers.length === 0) throw fault("#DIV/0!");
  return total(numbers) / numbers.length;
}

/** The cells to add up are as many as those that are looked at, whatever is written. */
function alongside([looked, condition, added]: readonly Argument[], around: Surroundings): Argument[] {
  if (!looked || !condition) throw fault("#VALUE!");
  const [from, to] = [looked.result(), added?.result()];
  // Without a range to add up, the one looked at is added up itself. Lists that are no places keep
  // their size, and `withConditions` compares it.
  if (!isPlace(from) || !isPlace(to)) return [added ?? looked, looked, condition];
  // SUMIF(A1:A3, ">1", C5) adds up C5:C7: the range starts at 5 and ends at 5 + 3 - 1 = 7.
  const cells = { ...to, bottom: to.top + from.bottom - from.top, right: to.left + from.right - from.left };
  // The cells to add up move to the front, where `withConditions` expects them.
  return [{ ...added!, rows: () => around.read(cells) }, looked, condition];
}
const isPlace = (result: Result | undefined): result is Area =>
  typeof result === "object" && result !== null && "kind" in result;

const countWhere = withConditions(0, (places) => places.length);
const sumWhere = withConditions(1, (places, cells) => total(numbersAt(places, cells)));
const meanWhere = withConditions(1, (places, cells) => mean(numbersAt(places, cells)));
const extreme = (choose: (...numbers: number[]) => number) =>
  withConditions(1, (places, cells) => {
    const numbers = numbersAt(places, cells);
    // Math.max of nothing would be -Infinity, so no match gives 0.
    return numbers.length > 0 ? choose(...numbers) : 0;
  });

export const conditional: Works = {
  COUNTIF: countWhere,
  COUNTIFS: countWhere,
  SUMIF: (given, around) => sumWhere(alongside(given, around)),
  SUMIFS: sumWhere,
  AVERAGEIF: (given, around) => meanWhere(alongside(given, around)),
  AVERAGEIFS: meanWhere,
  MAXIFS: extreme(Math.max),
  MINIFS: extreme(Math.min),
};

/** Whether a cell is what a look-up wants. */
export function matcher(wanted: Value): Test {
  // Unlike `testOf`, this reads no comparing signs: a wanted ">5" is just that text.
  if (typeof wanted === "string" && /[*?~]/.test(wanted)) {
    const isLike = likeness(wanted);
    return (value) => typeof value === "string" && isLike(value);
  }
  const sought = wanted ?? 0;
  // Kinds must agree, so the number 5 does not find the text "5", and an empty wanted value finds
  // 0 but no empty cell.
  return (value) => typeof value === typeof sought && !(value instanceof Fault) && compare(value, sought) === 0;
}
