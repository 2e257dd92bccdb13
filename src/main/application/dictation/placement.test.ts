/*
 * Follows one window between two displays: placed for the first time, saved, placed again, and
 * grown at the lower edge.
 */
import { expect, test } from "vitest";
import { insideOf, placeIn, windowPlaceOf } from "./placement";

const large = { x: 0, y: 0, width: 1920, height: 1080 };
const small = { x: 1920, y: 30, width: 1000, height: 600 };

test("the window finds its place again on a display of another size", () => {
  expect(placeIn(large, undefined, 150)).toMatchObject({ x: 750, y: 302 });
  const atTheEdge = { ...placeIn(large, undefined, 150), x: 1500, y: 0 };
  const saved = windowPlaceOf(atTheEdge, [large, small]);
  expect(saved).toEqual({ x: 1500, y: 0, relativeX: 1, relativeY: 0 });
  // At x 1500 all 1920 - 420 free pixels lie to its left, so relativeX is 1. Here that gives 1920
  // + (1000 - 420) = 2500.
  expect(placeIn(small, saved, 150)).toMatchObject({ x: 2500, y: 30 });
  const low = { ...atTheEdge, y: 900 };
  expect(placeIn(large, windowPlaceOf(low, [large]), 150)).toMatchObject({ y: 900 });
  expect(insideOf([large, small], { ...low, height: 300 })).toEqual({ ...low, y: 780, height: 300 });
});
