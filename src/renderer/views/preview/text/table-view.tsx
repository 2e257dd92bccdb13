/*
 * Shows separated values as a grid or in a read-only editor, as the switch above says. `Table`
 * parses the text, takes column widths from the first rows, and lets two virtualizers over one
 * scrolling frame decide which rows and columns are drawn. The search covers the whole table all
 * the same: the finder puts its places into `found`, which the drawn cells mark, and calls back to
 * scroll to a cell or to ask for the uppermost row.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { finderIn } from "../find/view-text";
import { PreviewTools, usePreviewFinder, type PreviewFinder, type PreviewViewProps } from "../preview-view";
import { FoundText } from "./found-text";
import { readTable, type WrittenTable } from "./parse-table";
import { createTableText, placesInCell, type FoundInTable } from "./table-text";
import { TextContent } from "./text-content";
import { TextEditor } from "./text-editor";

/**
 * In pixels. Rows are not measured after drawing, so the estimate and the drawn height must both
 * come from this one number, or rows would overlap or leave gaps.
 */
const ROW_HEIGHT = 28;
/** In pixels. */
const LETTER_WIDTH = 7.5;
/**
 * In letters, like the limit below it; the padding of a cell is added later.
 */
const LEAST_MEASURED = 6;
const LONGEST_MEASURED = 40;
/** A quotation mark that is never closed makes one cell of a whole file. */
const LONGEST_DRAWN = 2_000;

/** Comma and tab separated values, as a table or as they are written. */
export function TableView(props: PreviewViewProps) {
  const { filePath, line } = props;
  // A wanted line opens the text, because only the editor is given `line`. This is read at the
  // first drawing; afterwards the switch decides.
  const [mode, setMode] = useState<"table" | "text">(line ? "text" : "table");
  return (
    <TextContent {...props}>
      {({ content }) => (
        <>
          <PreviewTools>
            <SegmentedChoice<typeof mode>
              aria-label="显示方式"
              value={mode}
              onChange={setMode}
              options={[
                { value: "table", label: "表格" },
                { value: "text", label: "文本" },
              ]}
            />
          </PreviewTools>
          {mode === "table" ? (
            <Table text={content} separator={/\.tsv$/i.test(filePath) ? "\t" : ","} />
          ) : (
            <TextEditor name={filePath} text={content} line={line} isReadOnly />
          )}
        </>
      )}
    </TextContent>
  );
}

/** As wide as two Latin letters. */
const widthOf = (text: string) =>
  Math.min(LONGEST_MEASURED, text.slice(0, LONGEST_MEASURED).replace(/[\u2e80-\uffff]/g, "xx").length);

export function Table({ text, separator }: { text: string; separator: string }) {
  // Parsing is kept between drawings: a new table would also mean new widths and a new finder, and
  // scrolling draws often.
  const table = useMemo(() => readTable(text, separator), [text, separator]);
  const widths = useMemo(() => widthsOf(table), [table]);
  const frame = useRef<HTMLDivElement>(null);
  // eslint-disable-next-line react-hooks/incompatible-library
  const shown = useVirtualizer({
    count: table.rowCount,
    getScrollElement: () => frame.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 12,
  });
  // Rows may be shorter than the longest one, so a column that is missing here is drawn as an
  // empty cell.
  const cellAt = (row: number, column: number) => table.row(row)[column]?.slice(0, LONGEST_DRAWN) ?? "";
  // Room for the largest row number and four letters more: 3000 rows give (4 + 4) * 7.5 = 60
  // pixels. The columns begin behind it through `paddingStart`.
  const numberWidth = (String(table.rowCount).length + 4) * LETTER_WIDTH;
  const columns = useVirtualizer({
    horizontal: true,
    count: widths.length,
    // The same frame as for the rows, so one element scrolls both ways.
    getScrollElement: () => frame.current,
    // The narrowest column gets (6 + 3) * 7.5 = 67.5 pixels, the widest (40 + 3) * 7.5 = 322.5.
    // Longer cells are cut off by `truncate`, and `title` shows more of them.
    estimateSize: (column) => (widths[column]! + 3) * LETTER_WIDTH,
    paddingStart: numberWidth,
    overscan: 4,
  });
  const [found, setFound] = useState<FoundInTable>({ places: [], active: -1 });
  // An effect event, so the finder reaches the current virtualizers without being made anew at
  // each drawing. The row is centred, while the column moves only as far as it must to be seen.
  const leadTo = useEffectEvent((row: number, column: number) => {
    shown.scrollToIndex(row, { align: "center" });
    columns.scrollToIndex(column);
  });
  // A table without rows has no item at any offset, and 0 is answered then.
  const firstRow = useEffectEvent(() => shown.getVirtualItemForOffset(frame.current!.scrollTop)?.index ?? 0);
  const [finder, setFinder] = useState<PreviewFinder | null>(null);
  // The finder belongs to one table, since its places are rows and offsets of that table; another
  // table gets another finder.
  useEffect(() => setFinder(finderIn(createTableText(table, { show: setFound, leadTo, firstRow }))), [table]);
  usePreviewFinder(finder);
  return (
    <div
      ref={frame}
      tabIndex={0}
      role="group"
      aria-label="正文"
      className="h-full overflow-auto text-control -outline-offset-2 select-text"
    >
      <div
        role="table"
        aria-rowcount={table.rowCount}
        aria-colcount={widths.length}
        className="relative min-w-full"
        style={{ height: shown.getTotalSize(), width: columns.getTotalSize() }}
      >
        {shown.getVirtualItems().map(({ index, start }) => (
          <div
            key={index}
            role="row"
            aria-rowindex={index + 1}
            style={{ top: start, height: ROW_HEIGHT }}
            className={`absolute w-full border-b border-border ${index === 0 ? "bg-muted font-medium" : ""}`}
          >
            <span
              style={{ width: numberWidth }}
              className="absolute border-r border-border px-2 text-right leading-7 text-muted-foreground tabular-nums select-none"
            >
              {index + 1}
            </span>
            {columns.getVirtualItems().map(({ index: column, start: left, size }) => (
              <span
                key={column}
                role={index === 0 ? "columnheader" : "cell"}
                aria-colindex={column + 1}
                title={cellAt(index, column)}
                style={{ left, width: size }}
                className="absolute truncate border-r border-border px-2 leading-7"
              >
                <FoundText text={cellAt(index, column)} places={placesInCell(table, found, index, column)} />
              </span>
            ))}
          </div>
        ))}
      </div>
    </div>
  );
}

/** In letters, by what stands in the first rows. */
function widthsOf({ rowCount, columnCount, row }: WrittenTable): number[] {
  const widths = Array<number>(columnCount).fill(LEAST_MEASURED);
  // Only the first 200 rows are taken apart here, so a huge file opens quickly. A wider cell
  // further down does not widen its column.
  for (let index = 0; index < Math.min(rowCount, 200); index++) {
    row(index).forEach((cell, column) => (widths[column] = Math.max(widths[column]!, widthOf(cell))));
  }
  return widths;
}
