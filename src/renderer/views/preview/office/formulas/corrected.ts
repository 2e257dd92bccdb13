/** Functions to which the libraries have other answers than spreadsheets. */
import { LARGE, MEDIAN, RANK, SMALL, VALUE } from "@formulajs/formulajs";

const noValue = new Error("#VALUE!");

/** Texts and empty cells of a range do not count. */
const numbersIn = (cells: unknown) => [cells].flat(3).filter((value) => typeof value === "number");

const product = (factors: unknown[]) =>
  factors.reduce((result: number, factor) => result * (typeof factor === "number" ? factor : 0), 1);

/** Spreadsheets calculate with 15 digits: to them 1.005 * 100 is 100.5. */
const rounding =
  (round: (value: number) => number) =>
  (value: unknown, digits: unknown = 0) => {
    const [number, scale] = [Number(value), 10 ** Number(digits)];
    // The sign is put back after rounding, so ceil goes away from zero and floor towards it:
    // ROUNDUP(-1.21, 1) takes 12.1 to 13 and gives -1.3.
    const result = (Math.sign(number) * round(Number((Math.abs(number) * scale).toPrecision(15)))) / scale;
    return Number.isNaN(result) ? noValue : result;
  };

const dayMs = 86_400_000;
/** 1970-01-01, as spreadsheets count days. */
const firstDay = 25_569;

export const corrected = {
  MEDIAN: (...cells: unknown[]) => MEDIAN(numbersIn(cells)),
  LARGE: (cells: unknown, place: number) => LARGE(numbersIn(cells), place),
  SMALL: (cells: unknown, place: number) => SMALL(numbersIn(cells), place),
  RANK(value: number, cells: unknown, order?: unknown) {
    const numbers = numbersIn(cells);
    // Asked first, because a value that is not among the numbers has no rank.
    return numbers.includes(value) ? RANK.EQ(value, numbers, Boolean(order)) : new Error("#N/A");
  },
  SUMPRODUCT(...ranges: unknown[]) {
    // Ranges become flat lists that are paired by position. The first one sets the length, and a
    // cell that another lacks counts as 0.
    const [first = [], ...others] = ranges.map((cells) => [cells].flat(2));
    return first.reduce(
      (total: number, factor, place) => total + product([factor, ...others.map((cells) => cells[place])]),
      0,
    );
  },
  ROUND: rounding(Math.round),
  ROUNDUP: rounding(Math.ceil),
  ROUNDDOWN: rounding(Math.floor),
  TRUNC: rounding(Math.floor),
  /** The 31st becomes the last day of a shorter month. */
  EDATE(day: number, months: number) {
    const date = new Date((Math.floor(day) - firstDay) * dayMs);
    const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + months];
    // Day 0 of the following month is the last day of the wanted one: 31 January of a leap year
    // and 1 month give 29 here.
    const last = new Date(Date.UTC(year, month + 1, 0)).getUTCDate();
    return Date.UTC(year, month, Math.min(date.getUTCDate(), last)) / dayMs + firstDay;
  },
  SUBSTITUTE(text: unknown, old: unknown, next: unknown, place?: number) {
    const parts = String(text ?? "").split(String(old));
    if (!place) return parts.join(String(next ?? ""));
    // The occurrence to replace lies between the two halves: "a-b-c" with "-", "+" and 2 gives
    // "a-b" and "c", so "a-b+c".
    const [before, after] = [parts.slice(0, place), parts.slice(place)].map((some) => some.join(String(old)));
    // With too few occurrences, the first half is the whole text and comes back unchanged. A match
    // at the very end leaves the second half empty too, so the parts are counted as well.
    return after === "" && parts.length <= place ? before : `${before}${String(next ?? "")}${after}`;
  },
  VALUE: (text: unknown) => (/\d/.test(String(text ?? 0)) ? VALUE(text) : noValue),
};
