/*
 * Checks where `findFreePlace` puts a notice among controls in a window. Places are distances from
 * the top and right edges, tried in steps of 16 px, and the free one nearest to 96, 96 is
 * expected. The button at top 100 ends at 132, plus a gap of 4 is 136, so the next step is 144.
 */
import { expect, test } from "vitest";
import { findFreePlace } from "./free-place";

const notice = { width: 356, height: 56 };
const room = { width: 1280, height: 800 };
const control = (left: number, top: number, width = 80, height = 32) => ({ left, top, width, height });

test.each([
  ["nothing in the way", [], { top: 96, right: 96 }],
  ["a button there", [control(1000, 100)], { top: 144, right: 96 }],
  ["a column of buttons", Array.from({ length: 40 }, (_, row) => control(1050, row * 20)), { top: 96, right: 240 }],
  [
    "a text that fills the window, and a button in it",
    [control(0, 0, 1280, 800), control(1000, 100)],
    { top: 144, right: 96 },
  ],
])("%s", (_, controls, place) => expect(findFreePlace(notice, room, controls)).toEqual(place));

// The width leaves 300 - 16 - 356, which is negative, so `right` falls back to the margin of 16.
test("a window without room for it", () => {
  expect(findFreePlace(notice, { width: 300, height: 100 }, [])).toEqual({ top: 96, right: 16 });
});

test("it stays where it is while nothing lies under it", () => {
  const now = { top: 144, right: 96 };
  expect(findFreePlace(notice, room, [], now)).toEqual(now);
  expect(findFreePlace(notice, room, [control(1000, 150)], now)).not.toEqual(now);
});
