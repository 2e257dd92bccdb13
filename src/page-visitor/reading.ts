/*
 * Scrolls the page or a part of it, reads content out of the elements that a selector finds, and
 * tests whether the page meets a condition. Each call looks at the document as it is at that
 * moment and keeps nothing for the next. `extract` picks one reader by its mode and runs it over
 * the first `limit` elements.
 */
import type { ExtractInput, PageCondition, ScrollInput, ScrollResult } from "@riziro/shared/page-visitor";
import { findAll, findFirst, visibleText } from "./elements";
import { createTableReader } from "./tables";

export function scroll({ direction, amount, selector }: ScrollInput): ScrollResult {
  const root = selector ? findFirst(selector) : mainScroller();
  if (!root) return { ok: false, error: "未找到滚动目标。" };
  const { scrollHeight, scrollWidth, clientHeight, clientWidth } = root;
  // Without an amount it moves four fifths of the visible height, sideways too, but at least 120
  // pixels: a height of 600 gives 480, one of 100 gives 120.
  const by = amount ?? Math.floor(Math.max(120, 0.8 * (clientHeight || innerHeight || 720)));
  const [left, top] = { up: [0, -by], down: [0, by], left: [-by, 0], right: [by, 0] }[direction] as [number, number];
  root.scrollBy({ left, top, behavior: "instant" });
  // Read after the jump, which `instant` ends at once even where the page asks for smooth
  // scrolling.
  const { scrollTop, scrollLeft } = root;
  return {
    ok: true,
    scrollTop,
    scrollLeft,
    scrollHeight,
    scrollWidth,
    clientHeight,
    clientWidth,
    atTop: scrollTop <= 0,
    // Positions have fractions where a page is zoomed.
    atBottom: Math.ceil(scrollTop) >= Math.max(0, scrollHeight - clientHeight),
    atLeft: scrollLeft <= 0,
    atRight: Math.ceil(scrollLeft) >= Math.max(0, scrollWidth - clientWidth),
  };
}

/** Applications often scroll a part of the page instead of the page. */
function mainScroller(): Element | null {
  const canScroll = (element: Element) =>
    element.scrollHeight > element.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(element).overflowY);
  const page = document.scrollingElement;
  if (!page || page.scrollHeight > page.clientHeight + 1 || page.scrollWidth > page.clientWidth + 1) return page;
  // Climbs from the middle of the window to the nearest element that scrolls vertically; if there
  // is none, the page itself is taken.
  let part = document.elementFromPoint(innerWidth / 2, innerHeight / 2);
  while (part && !canScroll(part)) part = part.parentElement;
  return part ?? page;
}

const shownText = (element: Element, limit: number): string =>
  (element === document.body
    ? visibleText()
    : element instanceof HTMLElement
      ? element.innerText
      : (element.textContent ?? "")
  )
    .trim()
    .slice(0, limit);

const LONGEST_TEXT = 8000;
const readers = {
  text: (element: Element) => ({ text: shownText(element, LONGEST_TEXT) }),
  links: (element: Element) => ({
    text: shownText(element, LONGEST_TEXT),
    href: element instanceof HTMLAnchorElement ? element.href : element.getAttribute("href"),
  }),
  attributes: (element: Element) => ({
    attributes: Object.fromEntries([...element.attributes].map(({ name, value }) => [name, value.slice(0, 1000)])),
  }),
};

export function extract({ mode, selector, limit }: ExtractInput) {
  const found = findAll(selector);
  // One table reader serves the whole call, so rows of the same section share the grid worked out
  // for it.
  const read: (element: Element) => object = mode === "table" ? createTableReader(shownText) : readers[mode];
  const items = found.slice(0, limit).map((element) => read(element));
  // A text that fills all 8000 characters counts as cut, since its former length is no longer
  // known here.
  const isCut = (item: object) => "text" in item && (item.text as string).length === LONGEST_TEXT;
  return { items, truncated: found.length > limit || items.some(isCut), total: found.length };
}

export function holds({ kind, value }: PageCondition): boolean {
  if (kind === "url") return location.href.includes(value);
  return kind === "text" ? visibleText().includes(value) : findFirst(value) !== undefined;
}
