/** What a turn of the wheel would scroll. */
const LEAST_HEIGHT = 40;
const RANGE_LIFE_MS = 250;
/** Regions that scroll by themselves. */
const ownRegions = ".xterm, [data-own-wheel]";

const ranges = new WeakMap<Element, { range: number; at: number }>();

/** Reading it makes the browser lay out the page, so that is not done for each notch. */
export function rangeOf(element: Element, now: number): number {
  const known = ranges.get(element);
  if (known && now - known.at < RANGE_LIFE_MS) return known.range;
  const range = Math.max(0, element.scrollHeight - element.clientHeight);
  ranges.set(element, { range, at: now });
  return range;
}

/** The innermost element around the target that can still move that way. */
export function findScroller(target: EventTarget | null, direction: number, now: number): Element | undefined {
  if (!(target instanceof Element) || target.closest(ownRegions)) return undefined;
  for (let element: Element | null = target; element; element = element.parentElement) {
    const range = rangeOf(element, now);
    const canMove = range >= 2 && (direction > 0 ? element.scrollTop < range - 1 : element.scrollTop > 1);
    if (
      canMove &&
      element.clientHeight >= LEAST_HEIGHT &&
      /auto|scroll|overlay/.test(getComputedStyle(element).overflowY)
    )
      return element;
  }
  return undefined;
}

export const describe = (element: Element): string =>
  [
    element.localName,
    element.id && `#${element.id}`,
    ...[...element.classList].slice(0, 2).map((name) => `.${name}`),
  ].join("");
