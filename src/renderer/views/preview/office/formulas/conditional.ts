/** Functions that take the cells for which conditions hold. */
type Cells = unknown[][] | unknown;
/**
 * Ranges and their conditions take turns: range, condition, range, condition.
 */
type Conditions = Cells[];

const flat = (cells: Cells): unknown[] => (Array.isArray(cells) ? cells.flat() : [cells]);

const comparisons = {
  ">": (left: number, right: number) => left > right,
  "<": (left: number, right: number) => left < right,
  ">=": (left: number, right: number) => left >= right,
  "<=": (left: number, right: number) => left <= right,
};

/**
 * Turns a condition such as ">=10" into a test for one cell. Without an operator it means "equal
 * to".
 */
function meets(condition: unknown): (value: unknown) => boolean {
  const [, operator = "=", wanted = ""] = /^(<>|>=|<=|=|>|<)?(.*)$/s.exec(String(condition ?? ""))!;
  const number = wanted.trim() === "" ? NaN : Number(wanted);
  if (operator === "=" || operator === "<>") {
    // A star stands for any text and a question mark for one letter; after ~ they are meant
    // literally. Other signs with a meaning in patterns are escaped.
    const pattern = wanted.replaceAll(/~?[*?]|[\\^$.|+()[\]{}]/g, (sign) =>
      sign === "*" ? ".*" : sign === "?" ? "." : `\\${sign.at(-1)}`,
    );
    const text = new RegExp(`^${pattern}$`, "is");
    // Numbers are compared as numbers, so "5.0" finds 5. If the wanted text is no number, NaN
    // equals nothing and number cells never match. An empty cell counts as empty text.
    const isSame = (value: unknown) => (typeof value === "number" ? value === number : text.test(String(value ?? "")));
    return operator === "=" ? isSame : (value) => !isSame(value);
  }
  if (Number.isNaN(number)) throw new Error("Only numbers are compared.");
  const compare = comparisons[operator as keyof typeof comparisons];
  return (value) => typeof value === "number" && compare(value, number);
}

/** The places at which all conditions hold. Each is a range and what is to stand there. */
function chosen(conditions: Conditions): number[] {
  // Places are indexes into the flattened ranges, row by row, so the ranges need the same shape
  // for a place to mean the same cell in each. Every pair can only remove places.
  let places = flat(conditions[0]).map((_, place) => place);
  for (let index = 0; index < conditions.length; index += 2) {
    const cells = flat(conditions[index]);
    const holds = meets(conditions[index + 1]);
    places = places.filter((place) => holds(cells[place]));
  }
  return places;
}

/**
 * Text, empty cells and booleans at chosen places are left out, not counted as 0.
 */
function numbersOf(cells: Cells, conditions: Conditions): number[] {
  const values = flat(cells);
  return chosen(conditions).flatMap((place) => (typeof values[place] === "number" ? [values[place]] : []));
}

/** Of no numbers it is 0. */
const chosenBy =
  (choose: (...numbers: number[]) => number) =>
  (cells: Cells, ...conditions: Conditions) => {
    // Math.max of nothing is -Infinity, and Math.min of nothing is Infinity, hence the check.
    const numbers = numbersOf(cells, conditions);
    return numbers.length > 0 ? choose(...numbers) : 0;
  };

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

/**
 * These get plain values, since given in calculate.ts unwraps the arguments and answers with the
 * first one that is an error itself.
 */
export const conditional = {
  COUNTIF: (...conditions: Conditions) => chosen(conditions).length,
  COUNTIFS: (...conditions: Conditions) => chosen(conditions).length,
  SUMIFS: (cells: Cells, ...conditions: Conditions) => sum(numbersOf(cells, conditions)),
  // The error is returned, not thrown: resultOf makes the parser's own error from its message.
  AVERAGEIFS(cells: Cells, ...conditions: Conditions) {
    const numbers = numbersOf(cells, conditions);
    return numbers.length > 0 ? sum(numbers) / numbers.length : new Error("#DIV/0!");
  },
  MAXIFS: chosenBy(Math.max),
  MINIFS: chosenBy(Math.min),
};
