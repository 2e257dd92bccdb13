/*
 * Makes a parsed table searchable as text. Each row is one part, its cells joined by a gap, and a
 * found place is an offset into that joined row. `cellAt` turns the offset back into a column,
 * both to lead to the active place and to mark a drawn cell. Places must stand in row order, as
 * both lookups by row rely on it.
 */
import { firstOf } from "../../../lib/first-of";
import { asCell } from "../find/as-cell";
import type { PlaceInView, ViewText } from "../find/view-text";
import type { WrittenTable } from "./parse-table";

export interface FoundInTable {
  /** Row by row. */
  readonly places: readonly PlaceInView[];
  /**
   * An index into `places`; -1 stands for none.
   */
  readonly active: number;
}

interface TableEvents {
  show(found: FoundInTable): void;
  leadTo(row: number, column: number): void;
  /** The uppermost row in sight. */
  firstRow(): number;
}

/** Nothing is found over it. */
const BETWEEN_CELLS = "\n\n";

/** The text of all rows, though only those in sight are drawn. */
export const createTableText = (table: WrittenTable, { show, leadTo, firstRow }: TableEvents): ViewText => ({
  *read() {
    for (let row = 0; row < table.rowCount; row++) yield table.row(row).join(BETWEEN_CELLS);
  },
  whole() {
    const lines = Array.from({ length: table.rowCount }, (_, row) => table.row(row).map(asCell).join("\t"));
    return lines.join("\n");
  },
  mark(places, active, isLed) {
    show({ places, active });
    // The marks are renewed in either case, but the view is moved only when the search leads
    // somewhere.
    const place = isLed ? places[active] : undefined;
    if (place) leadTo(place.part, cellAt(table.row(place.part), place.from).column);
  },
  // An answer of `places.length` wraps round to the first place. `Math.max` keeps an empty list
  // from a remainder by zero, which is NaN.
  nearest: (places) => firstOfRow(places, firstRow()) % Math.max(places.length, 1),
});

/**
 * For the cells "ab" and "cde", place 5 is past 0 + 2 + 2 = 4, so it lies in column 1, which
 * starts at 4. A place in the gap counts to the cell before it.
 */
function cellAt(cells: readonly string[], place: number): { column: number; start: number } {
  let start = 0;
  for (const [column, { length }] of cells.entries()) {
    if (place < start + length + BETWEEN_CELLS.length) return { column, start };
    start += length + BETWEEN_CELLS.length;
  }
  return { column: 0, start: 0 };
}

const firstOfRow = (places: readonly PlaceInView[], row: number) =>
  firstOf(places.length, (index) => places[index]!.part >= row);

export interface PlaceInCell {
  readonly from: number;
  readonly to: number;
  readonly isActive: boolean;
}

export function placesInCell(table: WrittenTable, found: FoundInTable, row: number, column: number): PlaceInCell[] {
  const { places, active } = found;
  const its: PlaceInCell[] = [];
  for (let index = firstOfRow(places, row); places[index]?.part === row; index++) {
    const { from, to } = places[index]!;
    const cell = cellAt(table.row(row), from);
    if (cell.column !== column) continue;
    // Offsets are turned from the row to the cell: place 5 in a cell that starts at 4 becomes 1.
    its.push({ from: from - cell.start, to: to - cell.start, isActive: index === active });
  }
  return its;
}
