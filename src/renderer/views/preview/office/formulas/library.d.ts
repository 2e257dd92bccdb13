/** It brings no types. */
declare module "fast-formula-parser" {
  export interface CellPlace {
    sheet: string;
    row: number;
    col: number;
  }
  // The corners name no sheet of their own: it is stated once, so a range lies on a single sheet.
  export interface RangePlace {
    sheet: string;
    from: Omit<CellPlace, "sheet">;
    to: Omit<CellPlace, "sheet">;
  }
  export interface Argument {
    /**
     * Can be a number, a text, an error or a whole range, so a function has to check what it was
     * given.
     */
    value: unknown;
  }
  interface Options {
    functions: Record<string, unknown>;
    onCell(place: CellPlace): unknown;
    onRange(place: RangePlace): unknown[][];
  }
  export default class FormulaParser {
    static readonly FormulaError: new (code: string) => Error;
    static readonly SSF: { format(format: string, value: unknown): string };
    readonly utils: { extractRefValue(reference: unknown): { val: unknown } };
    constructor(options: Options);
    parse(formula: string, place: CellPlace): unknown;
  }
}
