import { lastIndexWhere } from "../../lib/last-index-where";

export interface DocumentHeading {
  readonly id: string;
  readonly level: number;
  readonly text: string;
  readonly element: HTMLElement;
}

/** In document order. A heading without an id gets one from its text, and keeps it. */
export function headingsIn(container: HTMLElement): DocumentHeading[] {
  const elements = [...container.querySelectorAll<HTMLElement>("h1, h2, h3, h4, h5, h6")];
  const taken = new Set(elements.map(({ id }) => id));
  return elements.flatMap((element) => {
    const text = element.textContent.trim();
    if (!text) return [];
    element.id ||= freeId(text, taken);
    return { id: element.id, level: Number(element.tagName[1]), text, element };
  });
}

/** The prefix keeps a document's words apart from the ids of the page around it. */
function freeId(text: string, taken: Set<string>): string {
  const base = `heading-${text.toLowerCase().replace(/\s+/g, "-")}`;
  let id = base;
  for (let count = 2; taken.has(id); count++) id = `${base}-${count}`;
  taken.add(id);
  return id;
}

export const areSameHeadings = (one: readonly DocumentHeading[], other: readonly DocumentHeading[]) =>
  one.length === other.length &&
  one.every(
    ({ id, level, text, element }, index) =>
      id === other[index]!.id &&
      level === other[index]!.level &&
      text === other[index]!.text &&
      element === other[index]!.element,
  );

/** The heading that the reader is at: the first in the top of the window, else the last above it, else the first. */
export function headingAt(
  headings: readonly DocumentHeading[],
  inView: ReadonlySet<Element>,
  isAbove: (heading: DocumentHeading) => boolean,
): string | undefined {
  const at =
    headings.find(({ element }) => inView.has(element)) ?? headings[lastIndexWhere(headings, isAbove)] ?? headings[0];
  return at?.id;
}
