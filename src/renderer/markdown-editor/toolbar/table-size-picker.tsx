/*
 * A six by six grid of buttons in a popover picks the size of a new table. Pointing at a cell or
 * focusing it stores its row and column, which marks each cell up to that corner; a click closes
 * the popover and inserts the table.
 */
import type { Editor } from "@tiptap/core";
import { Table } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../ui/icon-button";
import { Popover } from "../../ui/popover";

/**
 * The class grid-cols-6 below repeats this number, so both must change together.
 */
const most = 6;
const numbers = Array.from({ length: most }, (_, place) => place + 1);

/** Inserts a table as large as the part of a grid that someone points at. */
export function TableSizePicker({ editor }: { editor: Editor }) {
  const [isOpen, setIsOpen] = useState(false);
  const [size, setSize] = useState<{ rows: number; columns: number }>();

  function insert(rows: number, columns: number) {
    setIsOpen(false);
    // The header is one of the rows: 3 × 2 gives a header row and two more below it.
    editor.chain().focus().insertTable({ rows, cols: columns, withHeaderRow: true }).run();
  }
  return (
    <Popover
      label="插入表格"
      isSnug
      isOpen={isOpen}
      onOpenChange={(opens) => {
        setIsOpen(opens);
        // Closing through insert does not pass here, so the old size stays until the next opening
        // clears it.
        setSize(undefined);
      }}
      takesFocus={() => editor.commands.focus()}
      trigger={<IconButton label="插入表格" tooltipSide="bottom" tabIndex={-1} icon={<Table />} />}
    >
      <p className="mb-2 text-control text-muted-foreground tabular-nums">
        {size ? `${size.rows} × ${size.columns}` : "选择大小"}
      </p>
      <div className="grid w-fit grid-cols-6 gap-1">
        {numbers.flatMap((rows) =>
          numbers.map((columns) => (
            <button
              key={`${rows} ${columns}`}
              type="button"
              aria-label={`${rows} 行 ${columns} 列`}
              onPointerEnter={() => setSize({ rows, columns })}
              onFocus={() => setSize({ rows, columns })}
              onClick={() => insert(rows, columns)}
              className={`size-6 rounded-xs border transition-colors ${size && rows <= size.rows && columns <= size.columns ? "border-primary bg-primary-soft" : "border-line bg-field"}`}
            />
          )),
        )}
      </div>
    </Popover>
  );
}
