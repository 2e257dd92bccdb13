/*
 * Opens a workbook on a canvas and returns the controls by which the preview works it. The bytes
 * may first pass through withResults, then the workbook is loaded, its drawing method replaced and
 * the viewer built on it. Search marks lie over the canvas and are drawn anew after each picture
 * and each move of the view. Outside, sheets are counted without the hidden ones, so numbers are
 * translated both ways through one list.
 */
import { XlsxSheetViewer, XlsxWorkbook, type XlsxSelectionContext } from "@silurus/ooxml/xlsx";
import { columnName } from "@riziro/shared";
import { followLink, countDrawing, scrollerIn, zoomRange, type OpenViewer } from "./common";
import { finderIn } from "../../find/view-text";
import { isReady, withResults } from "../formulas/with-results";
import { lend, loadingFor, megabyte, withSpare } from "./loading";
import { copyCells, selectSheet } from "./sheet-selection";
import { createSheetText } from "./sheet-text";

/** Below this, cells can no longer be read: then a sheet is wider than its view. */
const leastFit = 0.7;

/** Smaller workbooks are looked through whatever they say of themselves. */
const quicklyRead = 4 * megabyte;

/** A sheet can have this many rows; most of the others keep its data far below what a page can hold. */
const sheetLimits = {
  maxRows: 1_048_576,
  maxCells: 2_000_000,
  maxOwnedUtf8Bytes: 256 * megabyte,
  maxJsonBytes: 512 * megabyte,
};

/** Cells are only drawn, so this is all that a screen reader has of them. */
function activeCellIn(context: XlsxSelectionContext | null): string {
  // A single active cell is read as its name and text, such as C2 for row 2, column 3. A cell that
  // is empty or not in the context is called empty aloud.
  if (context?.kind !== "range") return context?.text ?? "";
  const { row, col } = context.selection.activeCell;
  const cell = context.cells.find(({ address }) => address.row === row && address.col === col);
  return `${columnName(col - 1)}${row} ${cell?.displayText || "空"}`;
}

export const openXlsx: OpenViewer = async (container, given, { onScaleChange, onError, onVisiblePartChange }) => {
  const bytes = given.byteLength > quicklyRead && isReady(given) ? given : await withResults(given);
  const options = { ...(await loadingFor(bytes)), xlsxWorksheetLimits: sheetLimits };
  const workbook = await XlsxWorkbook.load(lend(bytes, options), options);
  const drawer = withSpare(
    workbook,
    (workbook) => workbook.renderViewportToBitmap.bind(workbook),
    () => XlsxWorkbook.load(bytes, { ...options, tiff: undefined }),
  );
  const drawing = countDrawing(drawer.draw);
  /** There are none yet while the first cells are drawn. */
  let drawMarks = () => {};
  // The marks wait for the next frame, so that the viewer has been given the picture before they
  // are placed over it.
  workbook.renderViewportToBitmap = async (...details) => {
    const picture = await drawing.draw(...details);
    requestAnimationFrame(() => drawMarks());
    return picture;
  };
  const names = workbook.sheetNames;
  // Position is the number used outside, value the one in the workbook. With the second of three
  // sheets hidden this is [0, 2], so part 1 is sheet 2.
  const visible = names.map((_, index) => index).filter((index) => !workbook.isHidden(index));

  const canvas = document.createElement("canvas");
  canvas.style.cssText = "width: 100%; height: 100%";
  const reached = document.createElement("p");
  reached.className = "sr-only";
  reached.role = "status";
  container.append(canvas, reached);
  const viewer = XlsxSheetViewer.fromWorkbook(canvas, workbook, {
    ...zoomRange,
    // So that a sheet fits with what stands in it, and still goes on behind that.
    minCols: 1,
    minRows: 1,
    hiddenSheetMode: "skip",
    errorPlaceholder: { title: "这个工作表已损坏，无法显示", detail: null },
    onScaleChange,
    onError,
    onViewportChange: () => drawMarks(),
    onSheetChange: (index) => onVisiblePartChange(visible.indexOf(index), visible.length),
    onSelectionContextChange: (context) => (reached.textContent = activeCellIn(context)),
    onHyperlinkClick: followLink(({ ref }) => void showCell(ref).catch(onError)),
  });

  const text = createSheetText(container, workbook, viewer, visible);
  // The viewer needs a callback before the text exists, and the text needs the viewer. Hence the
  // empty function until here.
  drawMarks = text.drawMarks;
  copyCells(container, workbook, viewer, onError);

  /** The library keeps the distance from the top, where other rows are then. */
  function scaleInPlace(change: () => void): void {
    const before = viewer.getScale();
    const { x, y } = viewer.getViewportOffset();
    change();
    // At scale 1 and 300 pixels down, a change to 1.5 moves the offset to 450, where the same rows
    // are.
    const ratio = viewer.getScale() / before;
    if (ratio !== 1) viewer.setViewportOffset({ x: x * ratio, y: y * ratio }).catch(onError);
  }

  // Takes 'It''s'!$B$2:$C$4 apart into the sheet It's and the cell B2: outer quotes go, doubled
  // ones become single, and of a range the first cell counts. Without a sheet name the current
  // sheet stays.
  async function showCell(reference: string): Promise<void> {
    const [, sheet, cell = ""] = /^(?:(.+)!)?([^!]+)$/.exec(reference) ?? [];
    const name = sheet?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
    if (name !== undefined) await viewer.goToSheet(names.indexOf(name));
    await viewer.scrollToCell(cell.replaceAll("$", "").split(":")[0]!);
  }

  // With no visible sheet at all, the first one is opened.
  await viewer.goToSheet(visible[0] ?? 0);
  const grid = scrollerIn(container);
  grid.setAttribute("aria-label", "单元格，用方向键移动");
  return {
    sheetCount: visible.length,
    sheets: visible.map((index) => ({ name: names[index]!, color: workbook.tabColors[index] ?? null })),
    goToSheet: (index) => viewer.goToSheet(visible[index]!),
    getPart: () => Math.max(0, visible.indexOf(viewer.sheetIndex)),
    getScale: () => viewer.getScale(),
    setScale: (scale) => scaleInPlace(() => viewer.setScale(scale)),
    zoom: (direction) => scaleInPlace(() => (direction === "in" ? viewer.zoomIn() : viewer.zoomOut())),
    fitWidth: () =>
      scaleInPlace(() => {
        viewer.fitWidth();
        // A fit of 0.4 becomes 0.7, and the sheet is scrolled sideways; a fit of 1.8 becomes 1.
        // Both changes are in one step, so the offset is corrected once, by the final scale.
        viewer.setScale(Math.min(1, Math.max(leastFit, viewer.getScale())));
      }),
    fitPage: () => scaleInPlace(() => viewer.fitPage()),
    getPlace() {
      const { x: left, y: top } = viewer.getViewportOffset();
      // Kept by name, since a number could mean another sheet when the place is returned to.
      return { sheet: names[viewer.sheetIndex], left, top };
    },
    async returnTo({ sheet, left, top }) {
      const index = names.indexOf(sheet ?? "");
      // A sheet that is gone gives -1, which is not in the list either, so the view stays where it
      // is.
      if (!visible.includes(index)) return;
      await viewer.goToSheet(index);
      // After the sheet, because the offset applies to the one in sight.
      await viewer.setViewportOffset({ x: left, y: top });
    },
    whenDrawn: drawing.whenDrawn,
    finder: { ...finderIn(text), selectAll: () => selectSheet(viewer, grid) },
    destroy() {
      viewer.destroy();
      drawer.destroy();
    },
  };
};
