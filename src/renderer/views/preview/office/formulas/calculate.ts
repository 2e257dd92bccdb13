import { AVERAGE, COUNTA, COUNTBLANK, INDEX, LEN, LOWER, MATCH, MAX, MIN, PMT } from "@formulajs/formulajs";
import { STDEV, SUBTOTAL, TEXTJOIN, TRIM, UPPER } from "@formulajs/formulajs";
import FormulaParser, { type Argument, type CellPlace, type RangePlace } from "fast-formula-parser";
import { conditional } from "./conditional";
import { corrected } from "./corrected";

const { FormulaError, SSF } = FormulaParser;

export const errorOf = (code: string): Error => new FormulaError(code);

export type Value = number | string | boolean | Error | null;

export interface Sheet {
  /** What stands in its cells, by `placeOf`. */
  values: Map<number, Value>;
  /** Those that have no result yet. */
  formulas: Map<number, string>;
  rows: number;
  columns: number;
}

/** Of the parser's own functions those that answer as spreadsheets do. */
const trusted =
  "SUM COUNT IFERROR IFS AND OR NOT VLOOKUP SUMIF AVERAGEIF INT MOD ABS SQRT POWER DATE YEAR MONTH DAY HOUR CEILING " +
  "FLOOR WEEKDAY EOMONTH DATEDIF DAYS NETWORKDAYS TODAY NOW LEFT RIGHT MID FIND CONCATENATE ISBLANK ISNUMBER ISTEXT " +
  "ISERROR ROW COLUMN TRUE FALSE";

const functions = {
  ...given({ AVERAGE, COUNTA, COUNTBLANK, MAX, MIN, MATCH, SUBTOTAL, PMT, LEN, UPPER, LOWER, TRIM, TEXTJOIN }),
  ...given({ STDEV: STDEV.S, ...conditional, ...corrected }),
  IF(parser: FormulaParser, condition: unknown, yes: unknown, no: unknown = false) {
    const { val } = parser.utils.extractRefValue(condition);
    if (val instanceof Error) return val;
    return typeof val === "string" ? errorOf("#VALUE!") : ((val ? yes : no) ?? 0);
  },
  HYPERLINK: ({ value: address }: Argument, text?: Argument) => text?.value ?? address,
  TEXT({ value }: Argument, { value: format }: Argument) {
    if (/aaa/i.test(String(format))) throw new Error("Names of days are not known.");
    // In China words stand in a format without quotes.
    const quoted = String(format).replace(/"[^"]*"|[^\0-\x7f]+/g, (part) => (part[0] === '"' ? part : `"${part}"`));
    return SSF.format(quoted, value);
  },
  INDEX(parser: FormulaParser, ...args: unknown[]) {
    const [cells, ...places] = args.map((arg) => parser.utils.extractRefValue(arg).val);
    if (places.includes(0)) throw new Error("Whole rows and columns are not known.");
    return resultOf((INDEX as (...args: unknown[]) => unknown)(cells, ...places));
  },
};
const known = new Set([...trusted.split(" "), ...Object.keys(functions)]);

const mostColumns = 16_384;

export const placeOf = (row: number, column: number): number => row * mostColumns + column;

/**
 * Answers what stands in a cell, and calculates it if need be. Throws where a formula needs what is not known here:
 * no result is better than a wrong one.
 */
export function createCalculator(sheets: ReadonlyMap<string, Sheet>): (cell: CellPlace) => Value {
  const parser = new FormulaParser({ functions, onCell, onRange });
  /** They have no result yet, or never get one. */
  const begun = new Set<string>();
  /** The parser reads one formula at a time. This is what the one that it reads needs first. */
  let needed: CellPlace[] = [];

  function onCell(cell: CellPlace): Value {
    const sheet = sheets.get(cell.sheet);
    if (!sheet) throw new Error(`There is no sheet ${cell.sheet}.`);
    const place = placeOf(cell.row, cell.col);
    if (!sheet.formulas.has(place) || sheet.values.has(place)) return sheet.values.get(place) ?? null;
    // Whatever depends on a formula that fails, or on itself, fails too.
    if (begun.has(cell.sheet + place)) throw new Error("This formula has no result.");
    needed.push(cell);
    return null;
  }

  function onRange({ sheet, from, to }: RangePlace): Value[][] {
    const { rows = 0, columns = 0 } = sheets.get(sheet) ?? {};
    const numbers = (first: number, last: number) =>
      Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index);
    return numbers(from.row, Math.min(to.row, rows)).map((row) =>
      numbers(from.col, Math.min(to.col, columns)).map((col) => onCell({ sheet, row, col })),
    );
  }

  function calculate(cell: CellPlace): void {
    const { formulas, values } = sheets.get(cell.sheet)!;
    const place = placeOf(cell.row, cell.col);
    if (values.has(place)) return;
    begun.add(cell.sheet + place);
    const result = parser.parse(readable(formulas.get(place)!), cell);
    if (needed.length === 0) values.set(place, (result ?? 0) as Value);
  }

  return (wanted) => {
    const waiting = [wanted];
    while (waiting.length > 0) {
      needed = [];
      try {
        calculate(waiting.at(-1)!);
      } catch {
        // Whoever asks for its result hears of it.
      }
      if (needed.length === 0) waiting.pop();
      else for (const cell of needed) waiting.push(cell);
    }
    return onCell(wanted);
  };
}

/** Ranges that are calculated with cell by cell: `(A1:A9="x")*B1:B9`. */
const range = String.raw`(?:[\w\P{ASCII}]+!)?\$?[A-Z]*\$?\d*:\$?[A-Z]*\$?\d*`;
const arrays = new RegExp(`${range}[-+*/^&=<>]|[-+*/^&=<>]${range}|(?<![\\w.])\\(${range}\\)`, "u");

/** The formula as the parser understands it. */
function readable(formula: string): string {
  const words = formula.replaceAll(/"[^"]*"|'[^']*'/g, "x");
  const unknown = [...words.matchAll(/([\w.]+)\(/g)].find(([, name]) => !known.has(name!.replace("_xlfn.", "")));
  if (unknown) throw new Error(`${unknown[1]} is not known.`);
  if (arrays.test(words)) throw new Error("Arrays are not known.");
  // To the parser an empty cell is no empty text.
  return formula.replaceAll(/(=|<>)""(?!")/g, '&""$1""');
}

function given(work: Record<string, (...args: never[]) => unknown>) {
  return Object.fromEntries(
    Object.entries(work).map(([name, answer]) => [
      name,
      (...args: Argument[]) => {
        const values = args.map(({ value }) => value);
        return values.find((value) => value instanceof Error) ?? resultOf(answer(...(values as never[])));
      },
    ]),
  );
}

const resultOf = (result: unknown) => (result instanceof Error ? errorOf(result.message) : result);
