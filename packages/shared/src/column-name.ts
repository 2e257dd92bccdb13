/** Of a spreadsheet, by its place from 0: A, B … Z, AA … */
export const columnName = (column: number): string =>
  (column < 26 ? "" : columnName(Math.floor(column / 26) - 1)) + String.fromCharCode(65 + (column % 26));
