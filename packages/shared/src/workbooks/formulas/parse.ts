/** Formulas as trees. What is not understood throws: references to other files, parts of named tables … */
import { columnName } from "../../column-name";
import { fault, Unsure, type Rows, type Value } from "./values";

/** Rows and columns begin at 1. */
export interface Area {
  kind: "area";
  /** The one of the formula when it names none. */
  sheet?: string;
  /**
   * `areaOf` sorts the ends, so top never lies below bottom, nor left beyond right. All four
   * belong to the area.
   */
  top: number;
  left: number;
  bottom: number;
  right: number;
}

/**
 * Brackets leave no node of their own, as the nesting already holds their meaning. In `given`,
 * undefined marks an argument left empty between commas.
 */
export type Formula =
  | Area
  | { kind: "value"; value: Value }
  | { kind: "rows"; rows: Rows }
  | { kind: "name"; name: string }
  | { kind: "call"; name: string; given: (Formula | undefined)[] }
  | { kind: "sign"; sign: string; of: Formula }
  | { kind: "pair"; sign: string; left: Formula; right: Formula };

/**
 * These two also serve as the far end of whole columns and whole rows.
 */
export const lastRow = 1_048_576;
export const lastColumn = 16_384;

const CELL = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}`;
/**
 * The order of the alternatives matters: an area is tried before a number and a name, or `1:3`
 * would begin as a number and `A1` as a name. The sign after an area is checked so that `LOG10(`
 * is read as a function and not as a cell. The sticky flag makes each match begin exactly where
 * the last one ended, so nothing unknown is skipped.
 */
const TOKEN = new RegExp(
  [
    String.raw`(?<room>\s+)`,
    String.raw`(?<text>"(?:[^"]|"")*")`,
    String.raw`(?<code>#(?:N/A|DIV/0!|[A-Z]+[!?]))`,
    String.raw`(?:(?:'(?<quoted>(?:[^']|'')+)'|(?<sheet>[\p{L}\p{N}_.]+))!)?` +
      String.raw`(?<area>${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d{1,7}:\$?\d{1,7})(?![\p{L}\p{N}_.(])`,
    String.raw`(?<number>(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)`,
    String.raw`(?<name>[\p{L}_][\p{L}\p{N}_.]*)`,
    String.raw`(?<sign><>|<=|>=|[-+*/^&=<>%(),;{}:])`,
  ].join("|"),
  "uy",
);

type Token = Partial<
  Record<"room" | "text" | "code" | "quoted" | "sheet" | "area" | "number" | "name" | "sign", string>
>;

/**
 * Comparisons bind weakest with 1 and `^` strongest with 5. Signs that are missing here count as 0
 * and end a chain of pairs.
 */
const strengths: Readonly<Record<string, number>> = Object.fromEntries(
  [["=", "<>", "<", ">", "<=", ">="], ["&"], ["+", "-"], ["*", "/"], ["^"]].flatMap((signs, strength) =>
    signs.map((sign) => [sign, strength + 1]),
  ),
);

/**
 * The text is cut into tokens first; then the inner functions call each other and share `place`,
 * each leaving it at the first token it did not use. The source must come without its leading "=",
 * which would be refused as a sign without a left side.
 */
export function parseFormula(source: string): Formula {
  const tokens = tokensOf(source);
  let place = 0;
  const isNext = (sign: string) => tokens[place]?.sign === sign;
  function take(sign: string): boolean {
    if (isNext(sign)) place++;
    else return false;
    return true;
  }
  function expect(sign: string): void {
    if (!take(sign)) throw new Unsure(`This formula is not understood: ${source}`);
  }

  function pairs(least = 1): Formula {
    let left = signed();
    for (;;) {
      const sign = tokens[place]?.sign ?? "";
      const strength = strengths[sign] ?? 0;
      if (strength < least) return left;
      place++;
      // The right side takes only stronger signs, so equal ones group from the left: 8-3-2 is
      // (8-3)-2. In 2+3*4 the right side of the plus takes all of 3*4.
      left = { kind: "pair", sign, left, right: pairs(strength + 1) };
    }
  }

  function signed(): Formula {
    // A leading sign binds more tightly than `^`, so -2^2 is the square of -2.
    for (const sign of ["-", "+"]) if (take(sign)) return { kind: "sign", sign, of: signed() };
    let value = single();
    // `A1:B3` is already one token; this joins ends that are calculated, such as a call.
    while (take(":")) value = { kind: "pair", sign: ":", left: value, right: single() };
    while (take("%")) value = { kind: "sign", sign: "%", of: value };
    return value;
  }

  function single(): Formula {
    if (take("(")) {
      const inner = pairs();
      expect(")");
      return inner;
    }
    if (take("{")) return constants();
    // Past the end an empty token is used, which `constant` refuses below.
    const token = tokens[place++] ?? {};
    if (token.area) return areaOf(token.area, token.sheet ?? token.quoted?.replaceAll("''", "'"));
    if (token.name && take("(")) return { kind: "call", name: plainName(token.name), given: given() };
    if (token.name && !/^(true|false)$/i.test(token.name)) return { kind: "name", name: token.name };
    return { kind: "value", value: constant(token) };
  }

  function given(): (Formula | undefined)[] {
    if (take(")")) return [];
    const all: (Formula | undefined)[] = [];
    // `IF(A1,,2)` gives three arguments with undefined in the middle, so later ones keep their
    // places.
    do all.push(isNext(",") || isNext(")") ? undefined : pairs());
    while (take(","));
    expect(")");
    return all;
  }

  function constants(): Formula {
    const rows: Value[][] = [[]];
    do {
      // Lists hold finished values and no formulas, so a minus is applied at once.
      const isNegative = take("-");
      const value = constant(tokens[place++] ?? {});
      rows.at(-1)!.push(isNegative ? -Number(value) : value);
      if (take(";")) rows.push([]);
      else if (!isNext("}")) expect(",");
    } while (!take("}"));
    return { kind: "rows", rows };
  }

  function constant({ text, code, number, name }: Token): Value {
    if (text !== undefined) return text.slice(1, -1).replaceAll('""', '"');
    if (code) return fault(code);
    if (number) return Number(number);
    if (name && /^(true|false)$/i.test(name)) return /^t/i.test(name);
    throw new Unsure(`This formula is not understood: ${source}`);
  }

  const formula = pairs();
  // Tokens left over mean that only a beginning was understood, as in `1 2`.
  if (place < tokens.length) throw new Unsure(`This formula is not understood: ${source}`);
  return formula;
}

function tokensOf(source: string): Token[] {
  const tokens: Token[] = [];
  // `TOKEN` is shared and keeps its place between calls, so each pass has to start it at 0.
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < source.length;) {
    const found = TOKEN.exec(source);
    if (!found) throw new Unsure(`This formula is not understood: ${source}`);
    if (!found.groups!.room) tokens.push(found.groups!);
  }
  return tokens;
}

/** The formula as it reads in another cell: places without "$" move along. */
export function movedFormula(source: string, down: number, along: number): string {
  let moved = "";
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < source.length;) {
    const found = TOKEN.exec(source);
    if (!found) throw new Unsure(`This formula is not understood: ${source}`);
    const { area } = found.groups!;
    const next = area?.replace(/(\$?)([A-Z]*)(\$?)(\d*)/g, (_, fixedColumn, letters, fixedRow, row) => {
      // `columnOf` counts from 1 and `columnName` from 0, hence the -1. Moved by one row and one
      // column, `A1+$B$2` becomes `B2+$B$2`.
      const column = letters && !fixedColumn ? columnName(columnOf(letters) + along - 1) : letters;
      return `${fixedColumn}${column}${fixedRow}${row && !fixedRow ? Number(row) + down : row}`;
    });
    // The area ends its token, so cutting it off keeps a sheet's name in front. Other tokens,
    // quoted texts among them, are copied unchanged.
    moved += next === undefined ? found[0] : found[0].slice(0, -area!.length) + next;
  }
  return moved;
}

/** Newer functions are stored with a prefix. */
const plainName = (name: string) => name.toUpperCase().replace(/^(_XLFN\.|_XLWS\.)+/, "");

/**
 * `AB` is 1 * 26 + 2 = 28. No letters give 0, which `areaOf` reads as an open side.
 */
export const columnOf = (letters: string): number =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);

export function areaOf(text: string, sheet?: string): Area {
  const ends = text.replaceAll("$", "").split(":");
  const [first, last] = [ends[0]!, ends.at(-1)!].map((end) => /^([A-Z]*)(\d*)$/.exec(end)!);
  // Ends may be given in either order: `D5:B2` becomes rows 2 to 5 and columns 2 to 4. Sorting
  // needs the comparison by number, as the default compares texts.
  const columns = [first!, last!].map(([, letters]) => columnOf(letters!)).sort((a, b) => a - b);
  const rows = [first!, last!].map(([, , row]) => Number(row)).sort((a, b) => a - b);
  return {
    kind: "area",
    ...(sheet !== undefined && { sheet }),
    top: rows[0] || 1,
    left: columns[0] || 1,
    bottom: rows[1] || lastRow,
    right: columns[1] || lastColumn,
  };
}

/** The same for all cells into which a formula was filled. */
export function relativeFormula(source: string, row: number, column: number): string {
  // `A5` in row 5 and `A6` in row 6 both get row 0. The result serves for comparing, not as a
  // formula to calculate.
  try {
    return movedFormula(source, -row, -column);
  } catch {
    return source;
  }
}
