/** Finds text in a workbook, of which only the cells in sight are drawn, and marks these. */
import type { XlsxSheetViewer, XlsxWorkbook } from "@silurus/ooxml/xlsx";
import { columnName } from "@riziro/shared";
import { firstOf } from "../../../../lib/first-of";
import type { PlaceInView, ViewText } from "../../find/view-text";
import { scrollerIn } from "./common";
import { readOverCells, type OverCells } from "./over-cells";
import { shownRows } from "./sheet-cells";

/** Nothing is found over it. */
const BETWEEN_CELLS = "\n\n";

/** The text of a row, and where in it each of its cells begins; or one that stands over the cells. */
interface RowText {
  readonly sheet: number;
  /**
   * Counted from 1, as are the columns.
   */
  readonly row: number;
  readonly cells: readonly { readonly column: number; readonly start: number }[];
  readonly over?: OverCells;
}

/**
 * A found place, brought down to the cell in which it begins.
 */
interface FoundCell {
  /** Among all places. */
  readonly place: number;
  readonly row: number;
  readonly column: number;
  readonly over?: OverCells | undefined;
}

/**
 * Kept for each sheet while it is read, because marks are drawn without waiting and cannot ask for
 * the worksheet then.
 */
interface Frame {
  readonly frozenRows: number;
  readonly frozenColumns: number;
  /** Columns begin on the right. */
  readonly isMirrored: boolean;
}

/**
 * Offsets of a text box within its cells are in these units: 95250 of them are 10 pixels at full
 * size.
 */
const unitsPerPixel = 9525;
/** Above and beside the cells, at full size. */
const header = { width: 50, height: 22 };
const look = "position: absolute; box-sizing: border-box;";
const plainLook = `${look} border: 2px solid #ffb300; background: rgba(250, 204, 21, 0.2);`;
const activeLook = `${look} border: 2px solid #fb8c00; background: rgba(249, 115, 22, 0.35);`;

/** `drawMarks` is for whenever the cells have been drawn anew. */
export function createSheetText(
  container: HTMLElement,
  workbook: XlsxWorkbook,
  viewer: Omit<XlsxSheetViewer, "load">,
  sheets: readonly number[],
): ViewText & { drawMarks(): void } {
  // The part number of a place is an index into this, so it must stay in step with the texts that
  // read yields.
  let rows: RowText[] = [];
  const frames = new Map<number, Frame>();
  let places: readonly PlaceInView[] = [];
  let active = -1;
  /** Of each sheet, row by row. */
  let found = new Map<number, FoundCell[]>();
  const layer = document.createElement("div");
  // Pointer events pass through to the cells beneath, and marks that reach beyond the canvas are
  // cut off.
  layer.style.cssText = "position: absolute; overflow: hidden; pointer-events: none; z-index: 1";
  container.append(layer);

  // Takes the last cell that starts at or before the place. With "ab" and "cd" in a row the starts
  // are 0 and 4, so a place from 5 is in the second cell.
  function cellAt({ part, from }: PlaceInView) {
    const { sheet, row, cells, over } = rows[part]!;
    return { sheet, row, column: cells.findLast(({ start }) => start <= from)!.column, over };
  }
  const rectOf = (row: number, column: number) => viewer.getCellViewportRect({ row, col: column });
  // A text box reaches from its first cell to its last, moved by the offsets within both. A cell
  // or remark has just its own rectangle, and so has a box whose last cell gives none.
  function areaOf({ row, column, over }: FoundCell): ReturnType<typeof rectOf> {
    const from = rectOf(row, column);
    const to = over?.box && rectOf(over.box.toRow + 1, over.box.toCol + 1);
    if (!from || !to) return from;
    const unit = viewer.getScale() / unitsPerPixel;
    const { fromColOff, fromRowOff, toColOff, toRowOff } = over!.box!;
    const [x, y] = [from.x + fromColOff * unit, from.y + fromRowOff * unit];
    return { ...from, x, y, width: to.x + toColOff * unit - x, height: to.y + toRowOff * unit - y };
  }

  function drawMarks(): void {
    const its = found.get(viewer.sheetIndex) ?? [];
    const frame = frames.get(viewer.sheetIndex);
    if (its.length === 0 || !frame) return layer.replaceChildren();
    const [canvas, around] = [viewer.canvasElement.getBoundingClientRect(), container.getBoundingClientRect()];
    const { width, height } = canvas;
    const [left, top] = [canvas.left - around.left, canvas.top - around.top];
    Object.assign(layer.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });

    const { frozenRows, frozenColumns, isMirrored } = frame;
    const scale = viewer.getScale();
    // The last frozen cell, whose far sides are where the moving cells begin. Rows and columns
    // count from 1, so without frozen ones this asks for the first and the result goes unused.
    const frozen = rectOf(Math.max(frozenRows, 1), Math.max(frozenColumns, 1));
    const edge = { x: header.width * scale, y: header.height * scale };
    // Marks of moving cells are cut here, or they would lie over the frozen cells and the headers
    // while scrolling.
    const movingEdge = { ...edge };
    if (frozen && frozenRows > 0) movingEdge.y = frozen.y + frozen.height;
    // On a mirrored sheet this is a distance from the right: a canvas 800 wide with the frozen
    // cell at 650 gives 150, and marks end at 800 - 150 = 650.
    if (frozen && frozenColumns > 0) movingEdge.x = isMirrored ? width - frozen.x : frozen.x + frozen.width;

    function markOf(cell: FoundCell): HTMLElement[] {
      const { place, row, column } = cell;
      const rect = areaOf(cell);
      if (!rect) return [];
      const firstX = (column > frozenColumns ? movingEdge : edge).x;
      const x = Math.max(rect.x, isMirrored ? 0 : firstX);
      const y = Math.max(rect.y, (row > frozenRows ? movingEdge : edge).y);
      const right = Math.min(rect.x + rect.width, isMirrored ? width - firstX : width);
      const bottom = rect.y + rect.height;
      // Nothing is left of it after cutting: it is behind the frozen cells or the header.
      if (right <= x || bottom <= y) return [];
      const mark = document.createElement("div");
      mark.style.cssText = place === active ? activeLook : plainLook;
      mark.dataset.found = place === active ? "active" : "";
      Object.assign(mark.style, { left: `${x}px`, top: `${y}px`, width: `${right - x}px`, height: `${bottom - y}px` });
      return [mark];
    }
    // There may be a hundred thousand, and rows go from the top to the bottom.
    const moving = firstOf(its.length, (index) => its[index]!.row > frozenRows);
    // Frozen rows stand still whatever the scroll position, so they are kept out of this
    // comparison and are all passed to markOf.
    const isBelow = (index: number, line: number, part: "top" | "bottom") => {
      const rect = rectOf(its[index]!.row, 1);
      return index >= moving && rect !== null && rect.y + (part === "top" ? 0 : rect.height) > line;
    };
    // From the first row whose bottom is below the frozen ones to the first whose top is below the
    // canvas. Only the rows between them get elements.
    const first = firstOf(its.length, (index) => isBelow(index, movingEdge.y, "bottom"));
    const last = firstOf(its.length, (index) => isBelow(index, height, "top"));
    layer.replaceChildren(...[...its.slice(0, moving), ...its.slice(first, last)].flatMap(markOf));
  }

  async function lead({ part, from }: PlaceInView): Promise<void> {
    const { sheet, row, column, over } = cellAt({ part, from, to: from });
    // Going to another sheet takes time. If another place has become active meanwhile, this one no
    // longer scrolls or opens its remark.
    const asked = active;
    if (viewer.sheetIndex !== sheet) await viewer.goToSheet(sheet);
    const align = over?.box ? "center" : "nearest";
    if (active === asked) await viewer.scrollToCell(`${columnName(column - 1)}${row}`, { align });
    drawMarks();
    // Before that the sheet hears that it was scrolled, and closes what was open.
    if (over && !over.box) requestAnimationFrame(() => active === asked && point(rectOf(row, column)));
  }

  /** A remark is read where somebody points at its cell. */
  function point(cell?: ReturnType<typeof rectOf>): void {
    const scroller = scrollerIn(container);
    // Without a cell the pointer is said to have left, which closes a remark opened before.
    if (!cell) return void scroller.dispatchEvent(new PointerEvent("pointerleave"));
    const { left, top } = viewer.canvasElement.getBoundingClientRect();
    const [clientX, clientY] = [left + cell.x + cell.width / 2, top + cell.y + cell.height / 2];
    scroller.dispatchEvent(new PointerEvent("pointermove", { pointerType: "mouse", clientX, clientY }));
  }

  return {
    async *read() {
      // A search that was called off may still be reading.
      const its: RowText[] = (rows = []);
      // Each run fills its own list, so a late one cannot add rows to the list of its successor.
      for (const sheet of sheets) {
        const worksheet = await workbook.getWorksheet(sheet);
        const { freezeRows: frozenRows, freezeCols: frozenColumns, rightToLeft: isMirrored = false } = worksheet;
        frames.set(sheet, { frozenRows, frozenColumns, isMirrored });
        const over = (await readOverCells(workbook, sheet, worksheet)).map((part) => ({ ...part, over: part }));
        // Drawing relies on rows in rising order. Sorting keeps equals as they were, so in one row
        // the cells come first, then remarks, then text boxes.
        const parts = [...shownRows(workbook, worksheet), ...over].sort((one, other) => one.row - other.row);
        for (const { cells, ...part } of parts) {
          let text = "";
          const starts = cells.map(({ column, text: its }) => {
            if (text) text += BETWEEN_CELLS;
            const start = text.length;
            text += its;
            return { column, start };
          });
          // Added before the text is handed out, so that the row is there when a place in it is
          // asked for.
          its.push({ ...part, sheet, cells: starts });
          yield text;
        }
      }
    },
    mark(next, nowActive, isLed) {
      // Stepping through the same results brings the same list, and then only the active mark
      // changes. The grouping by sheet is done once per list.
      if (next !== places) {
        places = next;
        const cells = places.map((place, index) => ({ ...cellAt(place), place: index }));
        found = Map.groupBy(cells, ({ sheet }) => sheet);
      }
      active = nowActive;
      drawMarks();
      point();
      const place = isLed ? places[active] : undefined;
      if (place) lead(place).catch(console.error);
    },
    // The first place on the sheet in sight or a later one. When there is none, findIndex gives -1
    // and the search starts over at 0.
    nearest: (found) =>
      Math.max(
        found.findIndex(({ part }) => rows[part]!.sheet >= viewer.sheetIndex),
        0,
      ),
    drawMarks,
  };
}
