import type { XlsxSheetViewer, XlsxWorkbook } from "@silurus/ooxml/xlsx";
import { copyLater } from "../../find/select-all";
import { writtenCells } from "./sheet-cells";

type Viewer = Omit<XlsxSheetViewer, "load">;

/** The sheet in sight, as in every spreadsheet: others may hold what is not meant for whoever gets it. */
export function selectSheet(viewer: Viewer, grid: HTMLElement): void {
  const first = { row: 1, col: 1 };
  viewer.setSelection({ areas: [{ kind: "sheet" }], activeAreaIndex: 0, activeCell: first, extensionAnchor: first });
  grid.focus();
}

/** The library copies hidden cells too, nothing of large or several areas, and nothing in the place of an empty cell. */
export function copyCells(
  container: HTMLElement,
  workbook: XlsxWorkbook,
  viewer: Viewer,
  onError: (error: Error) => void,
): void {
  async function copy(): Promise<void> {
    const worksheet = await workbook.getWorksheet(viewer.sheetIndex);
    await copyLater(Promise.resolve(writtenCells(workbook, worksheet, viewer.selectionState?.areas ?? [])));
  }
  container.addEventListener(
    "keydown",
    (event) => {
      const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
      if (key.toLowerCase() !== "c" || !(ctrlKey || metaKey) || shiftKey || altKey) return;
      event.preventDefault();
      event.stopPropagation();
      copy().catch(onError);
    },
    { capture: true },
  );
}
