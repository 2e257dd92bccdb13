const wholePieces = /(`+)[^`]+?\1(?!`)|\$\$[^$]+\$\$|\$[^$]+\$|\\\(.+?\\\)|\\\[.+?\\\]/g;
const separators = /(?<!\\)\|/g;
/** Stands for a bar that ends no cell. */
const heldBar = "\uE501";

const split = (row: string) =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(separators);

/** The cells of a row. In one that has more than its table, bars in code and formulas end none. */
export function cellsOf(row: string, columns = Infinity): string[] {
  const cells = split(row);
  if (cells.length <= columns) return cells;
  const whole = split(row.replace(wholePieces, (piece) => piece.replace(separators, heldBar)));
  return whole.length < columns ? cells : whole.map((cell) => cell.replaceAll(heldBar, "|"));
}
