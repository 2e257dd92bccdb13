/** Works out one formula. Whoever asks gives what stands in other cells. */
import { functions } from "./functions";
import { forEach, catching, isArea, isRows, type Argument, type Result, type Surroundings } from "./lists";
import { parseFormula, type Area, type Formula } from "./parse";
import { compare, fault, numberOf, order, textOf, Unsure, type Rows, type Value } from "./values";

/** They calculate with ranges cell by cell, also in a formula that gives one value. */
const takingLists = new Set(["SUMPRODUCT", "LOOKUP", "INDEX", "MMULT", "FREQUENCY"]);
/** And these do so only in a formula that was entered as one that gives a list, wherever they stand. */
const choosing = new Set(["IF", "IFERROR", "IFNA", "CHOOSE"]);

/**
 * A range comes back as a place whose cells are still unread. `single` and `rowsOf` read it later,
 * so OFFSET, ROW or ":" can work with where it lies.
 */
function evaluate(formula: Formula, around: Surroundings): Result {
  if (formula.kind === "value") return formula.value;
  if (formula.kind === "rows") return formula.rows;
  if (formula.kind === "area") return formula;
  if (formula.kind === "name") return evaluate(around.meaningOf(formula.name), around);
  if (formula.kind === "sign") {
    const { sign } = formula;
    // A plus hands its value on untouched, even a text, while minus and percent need a number.
    return forEach([single(evaluate(formula.of, around), around)], ([value = null]) =>
      sign === "+" ? value : sign === "-" ? -numberOf(value) : numberOf(value) / 100,
    );
  }
  if (formula.kind === "pair") {
    const { sign } = formula;
    const [left, right] = [evaluate(formula.left, around), evaluate(formula.right, around)];
    // This must come before `single`, which would put the contents of the cells in place of the
    // corners that are needed here.
    if (sign === ":") return spanOf(left, right);
    return forEach([single(left, around), single(right, around)], ([first = null, second = null]) =>
      pairs[sign]!(first, second),
    );
  }

  const { name } = formula;
  const work = Object.hasOwn(functions, name) ? functions[name] : undefined;
  if (!work) throw new Unsure(`${name} is not known.`);
  // Other functions inherit the permission from around them, so ABS within SUMPRODUCT may take a
  // range. IF and its like go back to what the whole formula gives, even within SUMPRODUCT.
  const takesLists = takingLists.has(name) || (choosing.has(name) ? around.givesList : around.takesLists);
  const inside = { ...around, takesLists };
  return catching(() =>
    work(
      formula.given.map((part) => argumentOf(part, inside)),
      inside,
    ),
  );
}

function argumentOf(part: Formula | undefined, around: Surroundings): Argument {
  let known: { result: Result } | undefined;
  // Worked out when first asked for and then kept, so a function that never asks for an argument
  // never meets its errors. The wrapping object lets a result of null count as known too.
  const result = () => (known ??= { result: part ? evaluate(part, around) : null }).result;
  return {
    result,
    rows: () => rowsOf(result(), around),
    each: () => single(result(), around),
    value() {
      const value = single(result(), around);
      if (isRows(value)) throw new Unsure("A list stands where one value is wanted.");
      return value;
    },
    // `numbersIn` and `truths` go by this, since a text in a range is passed over while one in the
    // formula itself counts.
    isDirect: () => !isArea(result()),
  };
}

const rowsOf = (result: Result, around: Surroundings): Rows =>
  isArea(result) ? around.read(result) : isRows(result) ? result : [[result]];

function single(result: Result, around: Surroundings): Value | Rows {
  if (!isArea(result)) return result;
  const isOne = result.top === result.bottom && result.left === result.right;
  // One cell is always a single value, whether lists are taken or not.
  if (isOne) return around.read(result)[0]?.[0] ?? null;
  if (around.takesLists) return around.read(result);
  throw new Unsure("A range stands where one value is wanted.");
}

/**
 * Corners may come in any order: B3:A1 and A1:B3 give the same range. Whatever else a place
 * carries is taken from the left one.
 */
function spanOf(left: Result, right: Result): Area {
  if (!isArea(left) || !isArea(right)) throw new Unsure("Only places span a range.");
  return {
    ...left,
    top: Math.min(left.top, right.top),
    left: Math.min(left.left, right.left),
    bottom: Math.max(left.bottom, right.bottom),
    right: Math.max(left.right, right.right),
  };
}

/** A difference of which only the error of calculating is left is none. */
function sum(left: number, right: number): number {
  const result = left + right;
  // 0.1+0.2-0.3 leaves about 5.6e-17, which is below 0.3 * 2 ** -48, about 1.1e-15, and so becomes
  // 0.
  return Math.abs(result) < Math.abs(left) * 2 ** -48 ? 0 : result;
}

/**
 * Overflow gives Infinity and a root of a negative number NaN; neither may get into a cell.
 */
function finite(value: number): number {
  if (!Number.isFinite(value)) throw fault("#NUM!");
  return value;
}

const pairs: Readonly<Record<string, (left: Value, right: Value) => Value>> = {
  "+": (left, right) => finite(sum(numberOf(left), numberOf(right))),
  "-": (left, right) => finite(sum(numberOf(left), -numberOf(right))),
  "*": (left, right) => finite(numberOf(left) * numberOf(right)),
  "/": (left, right) => {
    const [above, below] = [numberOf(left), numberOf(right)];
    // Asked before dividing, since `finite` would turn the same case into #NUM!.
    if (below === 0) throw fault("#DIV/0!");
    return finite(above / below);
  },
  "^": (left, right) => finite(numberOf(left) ** numberOf(right)),
  "&": (left, right) => textOf(left) + textOf(right),
  "=": (left, right) => compare(left, right) === 0,
  "<>": (left, right) => compare(left, right) !== 0,
  "<": (left, right) => order(left, right) < 0,
  ">": (left, right) => order(left, right) > 0,
  "<=": (left, right) => order(left, right) <= 0,
  ">=": (left, right) => order(left, right) >= 0,
};

/** What the cells of a formula show: one value, or the rows of one that gives a list. */
export function answerOf(source: string, around: Surroundings): Value | Rows {
  const result = single(evaluate(parseFormula(source), around), around);
  // Without a sign before zero.
  const tidy = (value: Value) => (value === null ? 0 : typeof value === "number" ? value + 0 : value);
  if (!isRows(result)) return tidy(result);
  // A formula for one value shows the first item of a list, and 0 if there is none.
  return around.givesList ? result.map((row) => row.map(tidy)) : tidy(result[0]?.[0] ?? null);
}
