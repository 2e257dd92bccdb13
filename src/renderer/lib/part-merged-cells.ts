/** Foreign pages may name any number. */
const mostSpanned = 100;

/** Markdown knows no merged cells: each becomes one with the text and empty ones, so that the others stay in their columns. */
export function partMergedCells(page: HTMLElement): void {
  for (const table of page.querySelectorAll("table:has([colspan], [rowspan])")) {
    /** For each column, how many of the next rows a cell from above still covers. */
    const covered: number[] = [];
    for (const row of (table as HTMLTableElement).rows) {
      let column = 0;
      const passCovered = (isAtEnd: boolean, add: (blank: HTMLElement) => void) => {
        for (; covered[column] || (isAtEnd && column < covered.length); column++) {
          if (!covered[column]) continue;
          covered[column]!--;
          add(page.ownerDocument.createElement("td"));
        }
      };
      for (const cell of [...row.cells]) {
        passCovered(false, (blank) => cell.before(blank));
        const [width, height] = [Math.min(cell.colSpan, mostSpanned), cell.rowSpan];
        cell.removeAttribute("colspan");
        cell.removeAttribute("rowspan");
        for (let place = 0; place < width; place++) covered[column++] = height - 1;
        for (let place = 1; place < width; place++) cell.after(page.ownerDocument.createElement("td"));
      }
      passCovered(true, (blank) => row.append(blank));
    }
  }
}
