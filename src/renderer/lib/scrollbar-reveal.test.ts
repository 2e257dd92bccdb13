/*
 * Drives the reveal of a scrollbar with fake timers, a region of fixed size and made-up wheel and
 * pointer events. Wheeling shows the scrollbar for a while, and a pointer near the right edge
 * marks the region with a data attribute.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { attachScrollbarReveal, type ScrollbarReveal } from "./scrollbar-reveal";

let region: HTMLElement;
let scrollbar: ScrollbarReveal;

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = `<div><ul style="overflow-y: auto"><li></li></ul></div>`;
  region = document.querySelector("div")!;
  region.getBoundingClientRect = () => new DOMRect(0, 0, 200, 100);
  scrollbar = attachScrollbarReveal(region, { watchElement: region });
});
afterEach(() => {
  scrollbar.dispose();
  vi.useRealTimers();
});

const wheelOn = (element: Element) => element.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
const pointAt = (clientX: number) =>
  region.dispatchEvent(Object.assign(new MouseEvent("pointermove", { clientX, clientY: 50 })));

test("the scrollbar stays until the user has rested", () => {
  wheelOn(region);
  vi.advanceTimersByTime(1_000);
  wheelOn(region);
  // The second wheel starts the 1,250 ms anew, so the scrollbar is still there 2,249 ms after the
  // first.
  vi.advanceTimersByTime(1_249);
  expect(scrollbar.isVisible()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(scrollbar.isVisible()).toBe(false);
});

test("a list that scrolls inside the region keeps its wheel to itself", () => {
  const list = region.querySelector("ul")!;
  Object.defineProperty(list, "scrollHeight", { value: 500 });
  wheelOn(list.firstElementChild!);
  expect(scrollbar.isVisible()).toBe(false);
});

// The right edge is at x = 200. The pointer counts from about 12 px before it, and from about 16
// px with the wider scrollbar.
test.each([
  ["4px", 187, 189],
  ["16px", 183, 185],
  ["none", 187, 189],
])("with a scrollbar of %s the pointer shows it from x = %i on", (size, outside, inside) => {
  region.style.setProperty("--scrollbar-size", size);
  pointAt(outside);
  expect(region.dataset.scrollbarHover).toBeUndefined();
  pointAt(inside);
  expect(region.dataset.scrollbarHover).toBe("true");
});

test("nothing is left after the end", () => {
  wheelOn(region);
  pointAt(195);
  // `afterEach` disposes once more, so a second call has to be harmless.
  scrollbar.dispose();
  wheelOn(region);
  expect({ ...region.dataset }).toEqual({});
});
