/*
 * Checks which page counts as the one in sight, given the view and the page before.
 */
import { expect, test } from "vitest";
import { pageInSight } from "./page-in-sight";

/** Pages with this height, without room between them. */
const pages = (...heights: number[]) =>
  heights.map((height, index) => {
    const top = heights.slice(0, index).reduce((sum, before) => sum + before, 0);
    return { top, bottom: top + height };
  });

// The view is 250 high. From 150 it ends at 400, the end of the last page, so page 3 can never
// reach the top.
test.each([
  { sight: "several are", top: 0, before: 0, page: 0 },
  { sight: "only a strip of the first is", top: 95, before: 0, page: 1 },
  { sight: "the last cannot come up, and was gone to", top: 150, before: 3, page: 3 },
  { sight: "the one before is left behind", top: 150, before: 0, page: 2 },
])("of small pages where $sight in sight", ({ top, before, page }) => {
  expect(pageInSight(pages(100, 100, 100, 100), { top, bottom: top + 250 }, before)).toBe(page);
});
