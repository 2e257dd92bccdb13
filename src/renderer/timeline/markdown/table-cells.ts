const wholePieces = /(`+)[^`]+?\1(?!`)|\$\$[^$]+\$\$|\$[^$]+\$|\\\(.+?\\\)|\\\[.+?\\\]/g;
const separators = /(?<!\\)\|/g;

export function cellsOf(row: string): string[] {
  return row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(separators);
}

/**
 * To the parser each "|" ends a cell, also one in code or in a formula. A row that has more cells than its table gets
 * these written so that they end none.
 */
export function withWholeCells(row: string, columns: number): string {
  if (cellsOf(row).length <= columns) return row;
  const whole = row.replace(wholePieces, (piece) => piece.replace(separators, piece[0] === "`" ? "\\|" : "\\vert{}"));
  return cellsOf(whole).length < columns ? row : whole;
}
