import type { KeyboardEvent } from "react";

/** The arrow keys move between the rows of a tree; a row itself opens and closes. */
export function walkTree(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=treeitem]")];
  const place = rows.indexOf(event.target as HTMLElement);
  if (place < 0) return;
  const parent = rows.findLastIndex(
    (row, index) => index < place && Number(row.ariaLevel) < Number(rows[place]!.ariaLevel),
  );
  const hasChild = Number(rows[place + 1]?.ariaLevel) > Number(rows[place]!.ariaLevel);
  const next = {
    ArrowDown: place + 1,
    ArrowUp: place - 1,
    ArrowLeft: parent,
    // On a file it does nothing, but stays in the tree.
    ArrowRight: hasChild ? place + 1 : place,
    Home: 0,
    End: rows.length - 1,
  }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  rows[next]?.focus();
}
