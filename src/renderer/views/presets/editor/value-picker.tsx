/*
 * Shows a set of values as chips, with an optional search, a count and two buttons for the whole
 * set. The parent owns the selection and gets each wish through a callback; only the search text
 * is kept here.
 */
import { useState } from "react";
import { Button } from "../../../ui/button";
import { hasAllWords } from "../../../ui/option";
import { SearchField } from "../../../ui/search-field";
import { Chip } from "./chip";

export interface PickerItem {
  value: string;
  label: string;
  hint?: string | undefined;
  /**
   * Only dims the chip. It is not passed as `isFixed`, and the click handler is still handed over.
   */
  disabled?: boolean;
}

interface PresetValuePickerProps {
  items: readonly PickerItem[];
  selected: ReadonlySet<string>;
  searchable: boolean;
  emptyHint: string;
  onToggle(value: string): void;
  /**
   * Gets no arguments, so a running search doesn't limit what it reports; the parent decides what
   * "all" covers.
   */
  onSelectAll(): void;
  onClear(): void;
}

/** Chips for a set of values. */
export function PresetValuePicker({ items, selected, searchable, emptyHint, ...on }: PresetValuePickerProps) {
  const [search, setSearch] = useState("");
  // The blank lines keep one field from running into the next: label "ab" and value "cd" don't
  // make "abcd". The count above the chips uses `items`, so searching leaves it unchanged.
  const found = items.filter(({ label, value, hint = "" }) => hasAllWords([label, value, hint].join("\n\n"), search));
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-1">
        {searchable && (
          <div className="w-full sm:w-50">
            <SearchField label="搜索…" value={search} onChange={setSearch} />
          </div>
        )}
        <span role="status" className="px-1 text-caption text-muted-foreground tabular-nums">
          已选 {selected.size} / {items.length}
        </span>
        <span className="ml-auto flex gap-1">
          <Button size="small" kind="quiet" onClick={on.onSelectAll}>
            全选
          </Button>
          <Button size="small" kind="quiet" onClick={on.onClear}>
            清空（全部禁用）
          </Button>
        </span>
      </div>
      <div className="flex max-h-44 flex-wrap gap-1.5 overflow-y-auto rounded-md border border-border p-2">
        {found.map(({ value, label, hint, disabled }) => (
          <Chip
            key={value}
            label={label}
            tooltip={hint ? `${value} · ${hint}` : value}
            isMarked={selected.has(value)}
            isDimmed={disabled === true}
            onClick={() => on.onToggle(value)}
          />
        ))}
        {found.length === 0 && <p className="px-1 py-0.5 text-caption text-muted-foreground">{emptyHint}</p>}
      </div>
    </div>
  );
}
