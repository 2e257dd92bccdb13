/*
 * Draws a row of tabs from a list of sheets and keeps no state of its own. `chosen` comes from the
 * parent, and a click only hands an index back through `onChoose`, so nothing changes here until
 * the parent passes a new `chosen`.
 */
import { moveFocus } from "../../../ui/move-focus";
import type { SheetName } from "./office-viewer";

interface SheetTabsProps {
  sheets: readonly SheetName[];
  /**
   * Counts from 0. One that matches no sheet leaves every tab at `tabIndex` -1, and the Tab key
   * would pass the whole row by.
   */
  chosen: number;
  onChoose(index: number): void;
}

/** Below the cells, as in every spreadsheet. */
export function SheetTabs({ sheets, chosen, onChoose }: SheetTabsProps) {
  return (
    <div
      role="tablist"
      aria-label="工作表"
      onKeyDown={moveFocus}
      className="flex h-9 shrink-0 items-stretch gap-px overflow-x-auto border-t border-border bg-card px-2"
    >
      {sheets.map(({ name, color }, index) => (
        <button
          key={index}
          type="button"
          role="tab"
          aria-selected={index === chosen}
          tabIndex={index === chosen ? 0 : -1}
          onClick={() => onChoose(index)}
          className="relative max-w-48 shrink-0 truncate px-3 text-control text-muted-foreground transition-colors hover:bg-hover hover:text-foreground aria-selected:font-medium aria-selected:text-foreground"
        >
          {name}
          <span
            aria-hidden
            style={color ? { background: color } : undefined}
            className={`absolute inset-x-2 bottom-0 h-0.5 rounded-full ${index === chosen ? "bg-primary" : ""}`}
          />
        </button>
      ))}
    </div>
  );
}
