/** What stands at one place of a table. A cell that is wide or high takes several, and begins at one of them. */
export interface TablePlace<Cell> {
  cell: Cell;
  isBeginning: boolean;
}

/**
 * The places of each row, for the rows of one section: no cell reaches out of that, and one of zero rows reaches to its
 * end. Undefined where no cell is.
 */
export function tableGrid<Cell>(
  rows: readonly (readonly Cell[])[],
  sizeOf: (cell: Cell) => { columns: number; rows: number },
): (TablePlace<Cell> | undefined)[][] {
  const grid: (TablePlace<Cell> | undefined)[][] = rows.map(() => []);
  for (const [index, cells] of rows.entries()) {
    const places = grid[index]!;
    let column = 0;
    for (const cell of cells) {
      while (places[column]) column++;
      const size = sizeOf(cell);
      const covered = { cell, isBeginning: false };
      const end = size.rows ? Math.min(index + size.rows, rows.length) : rows.length;
      for (let row = index; row < end; row++) {
        for (let place = column; place < column + size.columns; place++) grid[row]![place] ??= covered;
      }
      places[column] = { cell, isBeginning: true };
      column += size.columns;
    }
  }
  return grid;
}
