import { firstVisible } from "./scroll-position";

/**
 * What somebody reads, told by the elements that it stands in, the innermost first, and how far down in each that is.
 * That outlasts a text that is wrapped anew, and an element that has been drawn again.
 */
export type ReadingLine = readonly { readonly element: Element; readonly share: number }[];

/** People read in the upper part of a page. */
const readingHeight = 1 / 3;

const heightIn = (region: Element) => region.getBoundingClientRect().top + region.clientHeight * readingHeight;

export function findReadingLine(region: Element): ReadingLine {
  const line = heightIn(region);
  const around: { element: Element; share: number }[] = [];
  const within = (element: Element) => firstVisible(element.children, { top: line, bottom: line });
  for (let element = within(region); element; element = within(element)) {
    const { top, height } = element.getBoundingClientRect();
    around.unshift({ element, share: (line - top) / height });
  }
  return around;
}

/** The scroll top at which the line is back where it was read; undefined when nothing of it is left. */
export function scrollTopOfLine(region: Element, line: ReadingLine): number | undefined {
  const place = line.find(({ element }) => region.contains(element));
  if (!place) return undefined;
  const { top, height } = place.element.getBoundingClientRect();
  return Math.max(0, region.scrollTop + top + place.share * height - heightIn(region));
}
