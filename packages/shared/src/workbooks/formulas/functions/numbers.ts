/*
 * Adds up, ranks, rounds and multiplies the numbers in a formula's arguments. Functions over whole
 * lists gather their numbers first and hand them to small helpers, while functions of single
 * values are wrapped by `ofValues`. An impossible calculation is thrown as the fault that the cell
 * shows, and a case in which programs disagree is thrown as `Unsure`. `SUBTOTAL` reuses the same
 * list functions with the cells of each range exchanged, through a table that is filled last.
 */
import * as library from "@formulajs/formulajs";
import { isArea, type Argument } from "../lists";
import { exact, fault, Fault, numberOf, shifted, Unsure, type Value } from "../values";
import { allOf, asRange, answered, need, numbersIn, ofValues, valuesIn, type Work, type Works } from "./given";

/**
 * The starting 0 makes an empty list add up to 0; without it `reduce` would throw.
 */
const total = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);

function mean(numbers: readonly number[]): number {
  // Without this an empty list would give NaN, from 0 / 0.
  if (numbers.length === 0) throw fault("#DIV/0!");
  return total(numbers) / numbers.length;
}

/** The square of how far numbers lie from their mean, of all or of a sample. */
function variance(numbers: readonly number[], isSample: boolean): number {
  // A sample is divided by one less than its size. For 2, 4, 6 the squares add up to 8, which
  // gives 8 / 2 = 4 for a sample and 8 / 3 for all. A sample of one number leaves 0 here and ends
  // in #DIV/0!.
  const count = numbers.length - Number(isSample);
  if (count < 1) throw fault("#DIV/0!");
  const middle = mean(numbers);
  return total(numbers.map((number) => (number - middle) ** 2)) / count;
}

/** `Math.max(...numbers)` cannot take a long list. */
const extreme = (choose: (left: number, right: number) => number) => (numbers: readonly number[]) =>
  numbers.length > 0 ? numbers.reduce((left, right) => choose(left, right)) : 0;
/**
 * Both give 0 for an empty list, which `MAX` and `MIN` show as it is and `mostFrequent` relies on.
 */
const [greatest, least] = [extreme(Math.max), extreme(Math.min)];

/** Between the two numbers that lie around this part of the list. */
function percentile(numbers: readonly number[], part: number): number {
  if (numbers.length === 0 || part < 0 || part > 1) throw fault("#NUM!");
  const sorted = numbers.toSorted((a, b) => a - b);
  // For 1, 2, 3, 4 and the part 0.25 the place is 3 * 0.25 = 0.75, so the answer lies three
  // quarters of the way from 1 to 2: 1.75. `exact` comes before floor and ceil, as a tiny error of
  // calculating would make them choose another item.
  const place = exact((sorted.length - 1) * part);
  const [low, high] = [sorted[Math.floor(place)]!, sorted[Math.ceil(place)]!];
  return low + (high - low) * (place % 1);
}

function mostFrequent(numbers: readonly number[]): number {
  const counts = new Map<number, number>();
  for (const number of numbers) counts.set(number, (counts.get(number) ?? 0) + 1);
  // Only a higher count replaces the best one, and a Map keeps the order of insertion, so on a tie
  // the number seen first wins: 3, 5, 5, 3 gives 3.
  const [found] = [...counts].reduce((best, one) => (one[1] > best[1] ? one : best), [0, 1]);
  // Also catches an empty list, for which `greatest` gives 0.
  if (greatest([...counts.values()]) < 2) throw fault("#N/A");
  return found;
}

/** Of numbers alone, wherever they stand. */
const ofAll = allOf((work: (numbers: readonly number[]) => number) => (given) => work(numbersIn(given)), {
  SUM: total,
  COUNT: (numbers) => numbers.length,
  AVERAGE: mean,
  MAX: greatest,
  MIN: least,
  // Without numbers the product is 0, not the neutral 1.
  PRODUCT: (numbers) => (numbers.length > 0 ? numbers.reduce((product, number) => product * number, 1) : 0),
  // With an even count this is the middle of the two central numbers: 1, 2, 3, 4 has place 1.5 and
  // gives 2.5.
  MEDIAN: (numbers) => percentile(numbers, 0.5),
  MODE: mostFrequent,
  "MODE.SNGL": mostFrequent,
  SUMSQ: (numbers) => total(numbers.map((number) => number ** 2)),
  STDEV: (numbers) => Math.sqrt(variance(numbers, true)),
  "STDEV.S": (numbers) => Math.sqrt(variance(numbers, true)),
  STDEVP: (numbers) => Math.sqrt(variance(numbers, false)),
  "STDEV.P": (numbers) => Math.sqrt(variance(numbers, false)),
  VAR: (numbers) => variance(numbers, true),
  "VAR.S": (numbers) => variance(numbers, true),
  VARP: (numbers) => variance(numbers, false),
  "VAR.P": (numbers) => variance(numbers, false),
});

/** Numbers of a list, and one that says which is wanted. */
const ofList = (work: (numbers: readonly number[], wanted: number) => number): Work => {
  // The list is read as a whole, outside `ofValues`, so that only `wanted` is handled as a single
  // value. The surroundings are passed on as undefined, so the work made here must not need them.
  return ([list, wanted]) => {
    const numbers = numbersIn([asRange(list)]);
    return ofValues((value = null) => work(numbers, numberOf(value)))([wanted!], undefined as never);
  };
};

function placed(numbers: readonly number[], wanted: number): number {
  // `wanted` counts from 1, and a fraction goes up: 1.2 takes the second number. Zero, negative
  // places and places past the end find nothing and become #NUM!.
  const found = numbers[Math.ceil(wanted) - 1];
  if (found === undefined) throw fault("#NUM!");
  return found;
}

const rank =
  (isShared: boolean): Work =>
  ([value, list, isUpwards]) => {
    const numbers = numbersIn([asRange(list)]);
    // Without the third argument the greatest number has rank 1.
    const upwards = isUpwards && numberOf(isUpwards.value()) !== 0;
    return ofValues((given = null) => {
      const wanted = exact(numberOf(given));
      const others = numbers.map(exact);
      const same = others.filter((number) => number === wanted).length;
      if (same === 0) throw fault("#N/A");
      const before = others.filter((number) => (upwards ? number < wanted : number > wanted)).length;
      // For 5 in 7, 5, 5, 3 one number comes before and two are the same: the plain rank is 2, the
      // shared one 2 + 1 / 2 = 2.5.
      return before + 1 + (isShared ? (same - 1) / 2 : 0);
    })([value!], undefined as never);
  };

/** What two lists have to do with each other. */
const ofPairs =
  (work: (first: number[], second: number[]) => unknown): Work =>
  (given) => {
    // Lists are compared by their count of cells, not by shape, so a row can be paired with a
    // column.
    const [first, second] = [need(given, 0), need(given, 1)].map((one) => one.rows().flat());
    if (first!.length !== second!.length) throw fault("#N/A");
    // A pair is dropped as a whole when either side is no number; filtering each list alone would
    // shift the partners against each other.
    const both = first!.flatMap((value, place) => {
      const other = second![place]!;
      return typeof value === "number" && typeof other === "number" ? [[value, other] as const] : [];
    });
    return answered(
      work(
        both.map(([value]) => value),
        both.map(([, other]) => other),
      ),
    );
  };

/**
 * Up or down to a whole number. What lies beside one by an error of calculating alone counts as it in some programs, and
 * not in others.
 */
const clearly = (round: (value: number) => number) => (value: number) => {
  const gap = Math.abs(value - Math.round(value));
  // A true whole number has a gap of 0 and passes, as does 2.5. A value such as 2.9999999999999996
  // is refused, because up and down would depend on its last digit.
  if (gap > 0 && gap < Math.abs(value) * 1e-11) throw new Unsure("Only the last digits tell what is above or below.");
  return round(value);
};
const [up, down] = [clearly(Math.ceil), clearly(Math.floor)];

const rounding = (round: (value: number) => number) =>
  ofValues((value = null, digits = 0) => {
    const [number, places] = [numberOf(value), Math.trunc(numberOf(digits))];
    // The sign is set aside while rounding, so halves move away from zero: -2.5 becomes -3, where
    // `Math.round` alone gives -2. For the same reason `ROUNDDOWN` goes towards zero, while `INT`
    // goes to the lower number.
    return Math.sign(number) * shifted(round(shifted(Math.abs(number), places)), -places);
  });

/** Up or down to a multiple. */
const toMultiple = (round: (value: number) => number) =>
  ofValues((value = null, step = 1) => {
    const [number, size] = [numberOf(value), numberOf(step)];
    // This must come before the check of the step: zero stays zero even when the step is zero.
    if (number === 0) return 0;
    if (size === 0) throw new Unsure("Each function has an answer of its own to this.");
    if (number > 0 && size < 0) throw fault("#NUM!");
    // With the step 2, -7 gives -3.5, which goes up to -3 and so to -6. With the step -2 the
    // quotient is 3.5 and the result -8.
    return exact(round(exact(number / size)) * size);
  });

function remainder(number: number, divisor: number): number {
  if (divisor === 0) throw fault("#DIV/0!");
  // Rounding the quotient down gives the rest the sign of the divisor: -7 by 3 is -7 + 9 = 2, and
  // 7 by -3 is 7 - 9 = -2.
  const rest = number - divisor * Math.floor(exact(number / divisor));
  // A rest this small beside the number is taken as an error of calculating and counts as 0.
  return Math.abs(rest) < Math.abs(number) * 2 ** -48 ? 0 : rest;
}

const ofNumbers = allOf(
  (work: (...numbers: number[]) => number) =>
    ofValues((...values) => {
      const result = work(...values.map(numberOf));
      // Covers the whole table below, so the root of a negative number or the logarithm of 0 needs
      // no check of its own.
      if (!Number.isFinite(result)) throw fault("#NUM!");
      return result;
    }),
  {
    ABS: Math.abs,
    SIGN: Math.sign,
    SQRT: Math.sqrt,
    EXP: Math.exp,
    LN: Math.log,
    LOG10: Math.log10,
    // Dividing the logarithms of 1000 and 10 gives 2.9999999999999996, hence `exact`.
    LOG: (number, base = 10) => exact(Math.log(number) / Math.log(base)),
    POWER: (number, power) => number ** power!,
    PI: () => Math.PI,
    SIN: Math.sin,
    COS: Math.cos,
    TAN: Math.tan,
    RADIANS: (degrees) => (degrees / 180) * Math.PI,
    DEGREES: (angle) => (angle / Math.PI) * 180,
    INT: down,
    MOD: (number, divisor) => remainder(number, divisor!),
    QUOTIENT(number, divisor) {
      if (divisor === 0) throw fault("#DIV/0!");
      return Math.trunc(exact(number / divisor!));
    },
    MROUND(number, step) {
      // After this the quotient is never negative, so `Math.round` takes halves away from zero for
      // both signs: -7 with -2 gives 4 steps, -8.
      if (number * step! < 0) throw fault("#NUM!");
      return step === 0 ? 0 : exact(Math.round(exact(number / step!)) * step!);
    },
    EVEN: (number) => Math.sign(number) * Math.ceil(Math.abs(number) / 2) * 2,
    // Zero must become 1, so it cannot use `Math.sign`, which would give 0. For 2 the calculation
    // is ceil(1.5) * 2 - 1 = 3.
    ODD: (number) => (number < 0 ? -1 : 1) * (Math.ceil((Math.abs(number) + 1) / 2) * 2 - 1),
    COMBIN: (number, chosen) => Number(answered(library.COMBIN(Math.trunc(number), Math.trunc(chosen!)))),
    GCD: (...all) => Number(answered(library.GCD(...all.map(Math.trunc)))),
    LCM: (...all) => Number(answered(library.LCM(...all.map(Math.trunc)))),
    FACT: (number) => Number(answered(library.FACT(Math.trunc(number)))),
  },
);

/** By the numbers that choose them; those above 100 leave hidden rows out. */
const totals = "AVERAGE COUNT COUNTA MAX MIN PRODUCT STDEV STDEVP SUM VAR VARP".split(" ");

function multiplied(given: readonly Argument[]): Value {
  const [first, ...others] = given.map((one) => one.rows());
  // Lists must agree in rows and columns here, unlike those of `ofPairs`, since cells are matched
  // by their place.
  if (!first || others.some((rows) => rows.length !== first.length || rows[0]?.length !== first[0]?.length)) {
    throw fault("#VALUE!");
  }
  const lists = [first, ...others].map((rows) => rows.flat());
  return total(
    lists[0]!.map((_, place) =>
      lists.reduce((product, list) => {
        const value = list[place]!;
        if (value instanceof Fault) throw value;
        // Texts and empty cells count as 0: 2, 3 times 4, "x" gives 8 + 0. A fault in a cell ends
        // the whole sum.
        return product * (typeof value === "number" ? value : 0);
      }, 1),
    ),
  );
}

export const numbers: Works = {
  ...ofAll,
  ...ofNumbers,
  COUNTA: (given) => valuesIn(given).filter((value) => value !== null).length,
  // An empty text counts as blank here and as filled in `COUNTA`.
  COUNTBLANK: (given) => valuesIn(given).filter((value) => value === null || value === "").length,
  SUMPRODUCT: multiplied,
  LARGE: ofList((numbers, wanted) =>
    placed(
      numbers.toSorted((a, b) => b - a),
      wanted,
    ),
  ),
  SMALL: ofList((numbers, wanted) =>
    placed(
      numbers.toSorted((a, b) => a - b),
      wanted,
    ),
  ),
  PERCENTILE: ofList(percentile),
  "PERCENTILE.INC": ofList(percentile),
  QUARTILE: ofList((numbers, quarter) => percentile(numbers, Math.trunc(quarter) / 4)),
  "QUARTILE.INC": ofList((numbers, quarter) => percentile(numbers, Math.trunc(quarter) / 4)),
  RANK: rank(false),
  "RANK.EQ": rank(false),
  "RANK.AVG": rank(true),
  TRIMMEAN: ofList((numbers, part) => {
    // The part is shared by both ends and rounded down: 10 numbers with 0.25 give 1.25, so one is
    // cut from each end.
    const cut = Math.floor(exact(numbers.length * part) / 2);
    return mean(numbers.toSorted((a, b) => a - b).slice(cut, numbers.length - cut));
  }),
  ROUND: rounding(Math.round),
  ROUNDUP: rounding(up),
  ROUNDDOWN: rounding(down),
  TRUNC: rounding(down),
  CEILING: toMultiple(up),
  FLOOR: toMultiple(down),
  SUBTOTAL([kind, ...ranges], around) {
    const number = numberOf(kind!.value());
    // 9 and 109 both lead to index 8, `SUM`. A number outside the list finds no function and
    // becomes #VALUE!.
    const work = functionsOfTotals[totals[(number % 100) - 1] ?? ""];
    if (!work) throw fault("#VALUE!");
    return work(
      ranges.map((range) => {
        const area = range.result();
        if (!isArea(area)) throw fault("#VALUE!");
        // Only `rows` is exchanged; the function then works on one row of the cells that count.
        return { ...range, rows: () => [around.cellsToTotal(area, number < 100)] };
      }),
      around,
    );
  },
  PERCENTRANK: ofList((numbers, wanted) => numberOf(answered(library.PERCENTRANK.INC(numbers, wanted)))),
  CORREL: ofPairs(library.CORREL),
  SLOPE: ofPairs(library.SLOPE),
  INTERCEPT: ofPairs(library.INTERCEPT),
  RSQ: ofPairs(library.RSQ),
  FREQUENCY([list, limits]) {
    const numbers = numbersIn([asRange(list)]);
    const steps = numbersIn([asRange(limits)]);
    const sorted = steps.toSorted((a, b) => a - b);
    const countUpTo = (limit: number) => numbers.filter((number) => number <= limit).length;
    const counts = steps.map((step, place) => {
      // A limit given twice gets its count at its first place and 0 afterwards, so no number is
      // counted twice.
      if (steps.indexOf(step) < place) return 0;
      const below = sorted[sorted.indexOf(step) - 1];
      // Counts keep the order in which the limits were given. For 1 to 5 with the limits 4, 2 they
      // are 4 - 2 = 2 and 2, and the row added last holds the one number above 4.
      return countUpTo(step) - (below === undefined ? 0 : countUpTo(below));
    });
    return [...counts, numbers.length - countUpTo(sorted.at(-1) ?? -Infinity)].map((count) => [count]);
  },
  MMULT(given) {
    const [left, right] = [need(given, 0).rows(), need(given, 1).rows()];
    if (left[0]?.length !== right.length) throw fault("#VALUE!");
    return left.map((row) =>
      right[0]!.map((_, column) =>
        total(
          row.map((value, place) => {
            const other = right[place]![column]!;
            // A cell that is no number is a fault here, not a 0 as in `SUMPRODUCT`.
            if (typeof value !== "number" || typeof other !== "number") throw fault("#VALUE!");
            return value * other;
          }),
        ),
      ),
    );
  },
};

/**
 * It needs `COUNTA` from `numbers` and so has to follow it. `SUBTOTAL` reads this table only when
 * it is called.
 */
const functionsOfTotals: Works = { ...ofAll, COUNTA: numbers.COUNTA! };
