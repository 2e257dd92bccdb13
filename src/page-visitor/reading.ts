import type { ExtractInput, PageCondition, ScrollInput, ScrollResult } from "@riziro/shared/page-visitor";
import { findAll, findFirst, visibleText } from "./elements";

export function scroll({ direction, amount, selector }: ScrollInput): ScrollResult {
  const root = selector ? findFirst(selector) : document.scrollingElement;
  if (!root) return { ok: false, error: "未找到滚动目标。" };
  const { scrollHeight, scrollWidth, clientHeight, clientWidth } = root;
  const by = amount ?? Math.floor(Math.max(120, 0.8 * (clientHeight || innerHeight || 720)));
  const [left, top] = { up: [0, -by], down: [0, by], left: [-by, 0], right: [by, 0] }[direction] as [number, number];
  root.scrollBy({ left, top, behavior: "instant" });
  const { scrollTop, scrollLeft } = root;
  return {
    ...{ ok: true, scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth },
    atTop: scrollTop <= 0,
    // Positions have fractions where a page is zoomed.
    atBottom: Math.ceil(scrollTop) >= Math.max(0, scrollHeight - clientHeight),
    atLeft: scrollLeft <= 0,
    atRight: Math.ceil(scrollLeft) >= Math.max(0, scrollWidth - clientWidth),
  };
}

const textOf = (element: Element, limit: number): string =>
  (element === document.body
    ? visibleText()
    : element instanceof HTMLElement
      ? element.innerText
      : (element.textContent ?? "")
  )
    .trim()
    .slice(0, limit);

const readers = {
  text: (element: Element) => ({ text: textOf(element, 8000) }),
  links: (element: Element) => ({
    text: textOf(element, 8000),
    href: element instanceof HTMLAnchorElement ? element.href : element.getAttribute("href"),
  }),
  attributes: (element: Element) => ({
    attributes: Object.fromEntries([...element.attributes].map(({ name, value }) => [name, value.slice(0, 1000)])),
  }),
  table: (element: Element) => ({
    headers: [...element.querySelectorAll("thead th")].map((cell) => textOf(cell, 1000)),
    cells: [...element.querySelectorAll("tr")].map((row) =>
      [...row.querySelectorAll("th, td")].map((cell) => textOf(cell, 2000)),
    ),
  }),
};

export function extract({ mode, selector, limit }: ExtractInput) {
  const found = findAll(selector);
  const read: (element: Element) => unknown = readers[mode];
  return { items: found.slice(0, limit).map((element) => read(element)), truncated: found.length > limit };
}

/** What cannot be tested does not hold. */
export function holds({ kind, value }: PageCondition): boolean {
  try {
    if (kind === "url") return location.href.includes(value);
    return kind === "text" ? visibleText().includes(value) : findFirst(value) !== undefined;
  } catch {
    return false;
  }
}
