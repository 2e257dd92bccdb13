import { firstVisible } from "./scroll-position";

/** What somebody reads, told by the element that it stands in: that outlasts a text that is wrapped anew. */
export interface ReadingLine {
  readonly element: Element;
  /** How far down in the element. */
  readonly share: number;
}

/** People read in the upper part of a page. */
const readingHeight = 1 / 3;

const heightIn = (region: Element) => region.getBoundingClientRect().top + region.clientHeight * readingHeight;

export function findReadingLine(region: Element): ReadingLine {
  const line = heightIn(region);
  let element = region;
  for (let next: Element | undefined = region; next; next = firstVisible(element.children, { top: line, bottom: line })) {
    element = next;
  }
  const { top, height } = element.getBoundingClientRect();
  return { element, share: height > 0 ? (line - top) / height : 0 };
}

/** The scroll top at which the line is back where it was read; undefined when its element is gone. */
export function scrollTopOfLine(region: Element, { element, share }: ReadingLine): number | undefined {
  if (element === region || !region.contains(element)) return undefined;
  const { top, height } = element.getBoundingClientRect();
  return Math.max(0, region.scrollTop + top + share * height - heightIn(region));
}
