/** Works out the formulas of a workbook, each when it is needed. */
import { answerOf } from "./evaluate";
import { isRows } from "./lists";
import { lastColumn, lastRow, parseFormula, type Area, type Formula } from "./parse";
import { Unsure, type Rows, type Value } from "./values";

export interface Sheet {
  /** What stands in its cells, by `cellNumber`. */
  values: Map<number, Value>;
  /** The formulas of cells that have no result yet. */
  formulas: Map<number, CellFormula>;
  /** Cells with a total: others leave them out. */
  totals: Set<number>;
  hiddenRows: Set<number>;
  isFiltered: boolean;
  rows: number;
  columns: number;
}

export interface CellFormula {
  source: string;
  /** Of a formula that gives a list: the cells that it fills, with this one or another at their beginning. */
  fills?: Area;
}

interface CellPlace {
  sheet: string;
  row: number;
  column: number;
}

/** One number for each cell of a sheet. */
export const cellNumber = (row: number, column: number): number => row * (lastColumn + 1) + column;
export const cellAt = (place: number) => ({
  row: Math.floor(place / (lastColumn + 1)),
  column: place % (lastColumn + 1),
});

const mostCells = 4_000_000;

/** Thrown by a formula that needs the results of others first. */
class Waiting extends Error {
  constructor(readonly cells: readonly CellPlace[]) {
    super();
  }
}

export type Calculator = ReturnType<typeof createCalculator>;

const ofThisMoment = /\b(TODAY|NOW)\(/i;

export function createCalculator(sheets: ReadonlyMap<string, Sheet>, names: ReadonlyMap<string, string>) {
  const failed = new Set<string>();
  const ranges = new Map<string, Rows>();
  /** Cells and ranges that are otherwise on another day. */
  const passing = new Set<string>();
  let isPassing = false;
  const keyOf = ({ sheet, row, column }: CellPlace) => `${sheet}!${cellNumber(row, column)}`;

  function sheetOf(name: string): Sheet {
    const sheet = sheets.get(name);
    if (!sheet) throw new Unsure(`There is no sheet ${name}.`);
    return sheet;
  }

  /** Undefined for one that has to be calculated first. */
  function known(cell: CellPlace): Value | undefined {
    const { values, formulas } = sheetOf(cell.sheet);
    const place = cellNumber(cell.row, cell.column);
    const value = values.get(place);
    if (value !== undefined || !formulas.has(place)) return value ?? null;
    if (failed.has(keyOf(cell))) throw new Unsure("A formula that this one needs has no result.");
    return undefined;
  }

  // Whole rows and columns end where nothing more stands, and in all sheets alike.
  const ends = {
    bottom: Math.max(1, ...[...sheets.values()].map(({ rows }) => rows)),
    right: Math.max(1, ...[...sheets.values()].map(({ columns }) => columns)),
  };

  function read(area: Area, sheet: string): Rows {
    const { top, left } = area;
    const bottom = area.bottom === lastRow ? Math.max(top, ends.bottom) : area.bottom;
    const right = area.right === lastColumn ? Math.max(left, ends.right) : area.right;
    if ((bottom - top) * (right - left) > mostCells) throw new Unsure("This range is too large.");
    const key = `${sheet}!${top},${left},${bottom},${right}`;
    const before = ranges.get(key);
    if (before) {
      isPassing ||= passing.has(key);
      return before;
    }
    const wasPassing = isPassing;
    isPassing = false;
    const missing: CellPlace[] = [];
    const found = Array.from({ length: bottom - top + 1 }, (_, down) =>
      Array.from({ length: right - left + 1 }, (_, along) => {
        const cell = { sheet, row: top + down, column: left + along };
        const value = known(cell);
        if (value === undefined) missing.push(cell);
        isPassing ||= passing.size > 0 && passing.has(keyOf(cell));
        return value ?? null;
      }),
    );
    if (missing.length > 0) throw new Waiting(missing);
    if (found.length > 1) ranges.set(key, found);
    if (isPassing) passing.add(key);
    isPassing ||= wasPassing;
    return found;
  }

  function cellsToTotal(area: Area, sheet: string, withHidden: boolean): Value[] {
    const { totals, hiddenRows, isFiltered } = sheetOf(sheet);
    return read(area, sheet).flatMap((line, down) => {
      const row = area.top + down;
      if (hiddenRows.has(row) && (isFiltered || !withHidden)) return [];
      return line.filter((_, along) => !totals.has(cellNumber(row, area.left + along)));
    });
  }

  function calculate({ sheet, row, column }: CellPlace): void {
    const { formulas, values } = sheetOf(sheet);
    const { source, fills } = formulas.get(cellNumber(row, column))!;
    const [top, left] = [fills?.top ?? row, fills?.left ?? column];
    isPassing = ofThisMoment.test(source);
    const answer = answerOf(source, {
      row: top,
      column: left,
      givesList: fills !== undefined,
      takesLists: fills !== undefined,
      read: (area) => read(area, area.sheet ?? sheet),
      cellsToTotal: (area, withHidden) => cellsToTotal(area, area.sheet ?? sheet, withHidden),
      meaningOf: (name) => meaningOf(name, sheet),
    });
    const rows = isRows(answer) ? answer : [[answer]];
    const isSingle = rows.length === 1 && rows[0]!.length === 1;
    const item = isSingle ? rows[0]![0] : rows[row - top]?.[column - left];
    if (item === undefined) throw new Unsure("The list has no such item.");
    values.set(cellNumber(row, column), item);
    if (isPassing) passing.add(keyOf({ sheet, row, column }));
  }

  function meaningOf(name: string, sheet: string): Formula {
    const source = names.get(`${sheet}!${name.toLowerCase()}`) ?? names.get(name.toLowerCase());
    if (source === undefined) throw new Unsure(`${name} is not known.`);
    return parseFormula(source);
  }

  function valueAt(wanted: CellPlace): Value {
    const waiting = [wanted];
    const underway = new Set<string>();
    while (waiting.length > 0) {
      const cell = waiting.at(-1)!;
      const key = keyOf(cell);
      try {
        if (known(cell) === undefined) {
          underway.add(key);
          calculate(cell);
        }
      } catch (error) {
        const needed = error instanceof Waiting ? error.cells : [];
        if (needed.length > 0 && !needed.some((one) => underway.has(keyOf(one)))) {
          waiting.push(...needed);
          continue;
        }
        failed.add(key);
      }
      underway.delete(key);
      waiting.pop();
    }
    return known(wanted)!;
  }

  return {
    /** What stands in a cell; it is calculated if need be. Throws where the exact result is not known. */
    valueAt,
    /** Whether its value is another one on each day. */
    isPassing: (cell: CellPlace) => passing.has(keyOf(cell)),
  };
}
