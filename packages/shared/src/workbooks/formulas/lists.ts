/** What formulas work with beside single values, and how one work is done for each item of a list. */
import type { Area, Formula } from "./parse";
import { fault, Fault, type Rows, type Value } from "./values";

/** What a formula can ask for. */
export interface Surroundings {
  row: number;
  column: number;
  /** The formula was entered as one that gives a list. */
  givesList: boolean;
  /** Ranges are calculated with cell by cell, here and now. */
  takesLists: boolean;
  read(area: Area): Rows;
  /** What a name in this workbook stands for. */
  meaningOf(name: string): Formula;
  /** A total leaves out other totals, and rows that are filtered away or hidden. */
  cellsToTotal(area: Area, withHidden: boolean): Value[];
}

export type Result = Value | Rows | Area;

/** A function's argument, which is worked out when it is wanted. */
export interface Argument {
  /** As it is: a place, a list or a value. */
  result(): Result;
  /** All that stands there. */
  rows(): Rows;
  /** One value, or a list where lists are calculated with item by item. */
  each(): Value | Rows;
  value(): Value;
  /** Whether it is no place but a value of the formula itself: there the text "3" is a number too. */
  isDirect(): boolean;
}

export const isRows = (result: unknown): result is Rows => Array.isArray(result);

export const isArea = (result: unknown): result is Area =>
  typeof result === "object" && result !== null && "kind" in result;

/** What a function throws as the code that its cell shows. */
export function catching<Given>(work: () => Given): Given | Fault {
  try {
    return work();
  } catch (error) {
    if (error instanceof Fault) return error;
    throw error;
  }
}

/** One answer for each item of the lists that are given, or a single one when none is. */
export function forEach(given: readonly (Value | Rows)[], work: (values: Value[]) => Value): Value | Rows {
  if (!given.some(isRows)) return catching(() => work(given as Value[]));
  const lists = given.filter(isRows);
  const height = Math.max(...lists.map((list) => list.length));
  const width = Math.max(...lists.map((list) => list[0]?.length ?? 0));
  return Array.from({ length: height }, (_, row) =>
    Array.from({ length: width }, (_, column) =>
      catching(() => work(given.map((one) => (isRows(one) ? itemOf(one, row, column) : one)))),
    ),
  );
}

/** A single row or column stands for as many as the others have. */
function itemOf(list: Rows, row: number, column: number): Value {
  const line = list.length === 1 ? list[0]! : list[row];
  const value = line && (line.length === 1 ? line[0] : line[column]);
  return value === undefined ? fault("#N/A") : value;
}
