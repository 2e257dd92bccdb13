import { tableGrid, type TablePlace } from "@riziro/shared/table-grid";

type Places = (TablePlace<HTMLTableCellElement> | undefined)[];
type TextOf = (element: Element, limit: number) => string;

/** An element without a box of its own may still show what is in it. */
const isShown = (element: Element): boolean =>
  element.checkVisibility() ||
  (getComputedStyle(element).display === "contents" && (!element.parentElement || isShown(element.parentElement)));

/** Whoever names what is hidden gets it whole. */
const shownWithin = (named: Element) => (isShown(named) ? isShown : () => true);

/** Reads tables as a person sees them: each cell in its column, also below others that are wide or high. */
export function createTableReader(textOf: TextOf) {
  const sections = new Map<Element, ReadonlyMap<Element, Places>>();

  function rowsOf(section: Element): ReadonlyMap<Element, Places> {
    const known = sections.get(section);
    if (known) return known;
    const isSeen = shownWithin(section);
    const rows = [...section.children].filter((row) => row instanceof HTMLTableRowElement && isSeen(row));
    const cells = rows.map((row) => [...(row as HTMLTableRowElement).cells].filter(isSeen));
    const grid = tableGrid(cells, ({ colSpan, rowSpan }) => ({ columns: colSpan, rows: rowSpan }));
    const places = new Map(rows.map((row, index) => [row, grid[index]!]));
    sections.set(section, places);
    return places;
  }

  function cellsOf(row: HTMLTableRowElement): string[] {
    const places = row.parentElement ? rowsOf(row.parentElement).get(row) : undefined;
    if (!places) return [...row.cells].map((cell) => textOf(cell, 2000));
    return Array.from(places, (place) => (place?.isBeginning ? textOf(place.cell, 2000) : ""));
  }

  /** One for each column, with what stands above several of them. */
  function headingsOf(head: Element): string[] {
    const rows = [...rowsOf(head).values()];
    return Array.from({ length: Math.max(0, ...rows.map(({ length }) => length)) }, (_, column) => {
      const cells = new Set(rows.flatMap((places) => places[column]?.cell ?? []));
      const texts = [...cells].map((cell) => textOf(cell, 1000));
      return texts.filter(Boolean).join(" ");
    });
  }

  return (element: Element) => {
    // Who wants a part of a long table names its rows.
    if (element instanceof HTMLTableRowElement) return { headers: [], cells: [cellsOf(element)] };
    const seen = <Found extends Element>(found: Iterable<Found>) => [...found].filter(shownWithin(element));
    return {
      headers: seen(element.querySelectorAll("thead")).flatMap(headingsOf),
      cells: seen(element.querySelectorAll("tr")).map(cellsOf),
    };
  };
}
