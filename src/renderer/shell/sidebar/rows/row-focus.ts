import { useRef, useState, type FocusEvent, type KeyboardEvent } from "react";
import { flushSync } from "react-dom";
import type { ListName } from "../sidebar-atoms";

const pageStep = 10;

/**
 * The Tab key reaches one row of a list, the arrows lead to the others. When that row leaves the list, the one that
 * takes its place is reached instead.
 */
export function useRowFocus(ids: readonly string[], currentId: string | null) {
  const [last, setLast] = useState<{ id: string; place: number } | null>(null);
  const list = useRef<HTMLUListElement>(null);
  const stopId = findStop();

  function findStop(): string | undefined {
    if (last && ids.includes(last.id)) return last.id;
    if (last) return ids[Math.min(last.place, ids.length - 1)];
    return currentId !== null && ids.includes(currentId) ? currentId : ids[0];
  }
  function remember(id: string): void {
    const place = ids.indexOf(id);
    if (place >= 0 && (last?.id !== id || last.place !== place)) setLast({ id, place });
  }

  return {
    stopId,
    list: {
      ref: list,
      onFocus({ target }: FocusEvent) {
        const row = rowAt(target);
        if (row) remember(row.id);
      },
      onKeyDown(event: KeyboardEvent) {
        const id = event.target instanceof HTMLElement && event.target.dataset.rowId;
        if (!id || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
        const target = placeAfter(event.key, ids.indexOf(id), ids.length - 1);
        // Beyond its ends the keys lead out of the list.
        const next = target === undefined ? undefined : ids[target];
        if (next === undefined) return;
        event.preventDefault();
        // A long list draws the row only now.
        flushSync(() => remember(next));
        const row = list.current?.querySelector<HTMLElement>(`[data-row-id="${CSS.escape(next)}"]`);
        row?.focus({ preventScroll: true });
        row?.scrollIntoView({ block: "nearest" });
      },
    },
  };
}

function placeAfter(key: string, place: number, end: number): number | undefined {
  switch (key) {
    case "ArrowUp":
      return place - 1;
    case "ArrowDown":
      return place + 1;
    case "PageUp":
      return Math.max(place - pageStep, 0);
    case "PageDown":
      return Math.min(place + pageStep, end);
    case "Home":
      return 0;
    case "End":
      return end;
  }
}

/** The row that an element belongs to. */
export function rowAt(element: Element | null): { list: ListName; id: string } | undefined {
  const row = element?.closest("[data-row]")?.querySelector<HTMLElement>("[data-row-id]");
  const list = row?.closest<HTMLElement>("[data-list]")?.dataset.list;
  return row && list ? { list: list as ListName, id: row.dataset.rowId! } : undefined;
}

export function focusRow(list: ListName, id: string): void {
  document.querySelector<HTMLElement>(`[data-list=${list}] [data-row-id="${CSS.escape(id)}"]`)?.focus();
}

/** For a row that has just left with the focus on it. */
export function focusNextRow(): void {
  if (document.activeElement !== document.body) return;
  document.querySelector<HTMLElement>("[data-list] [data-row-id][tabindex='0']")?.focus();
}

/** Where a session stands. It may be in a folded workspace, or far down; its tab is always listed. */
export function rowOf(id: string): { list: ListName; id: string } {
  const isListed = document.querySelector(`[data-list=all] [data-row-id="${CSS.escape(id)}"]`) !== null;
  return { list: isListed ? "all" : "open", id };
}
