/*
 * Checks placeTourCard in a window of 1000 × 800 with a card of 300 × 200, covering the sides it
 * picks and the edges it keeps to.
 */
import { expect, test } from "vitest";
import { placeTourCard, type TourSide } from "./place-tour-card";

const viewport = { width: 1000, height: 800 };
const card = { width: 300, height: 200 };
const at = (left: number, top: number, width = 40, height = 40) => ({ left, top, width, height });

// A row holds name, target, wanted side, then the expected side, left and top. For the target at
// (480, 100) the top is 100 + 40 + 6 + 12 = 158, and the left is its centre, 500, less half the
// card: 350.
test.each<[string, ReturnType<typeof at> | null, TourSide | "auto", TourSide, number, number]>([
  ["stands in the middle without a target", null, "auto", "bottom", 350, 300],
  ["stands low over a target that fills the window", at(0, 0, 1000, 800), "auto", "bottom", 350, 568],
  ["stands below a target", at(480, 100), "auto", "bottom", 350, 158],
  ["goes above one at the lower edge", at(480, 740), "bottom", "top", 350, 522],
  ["takes the wanted side where it fits", at(10, 300), "right", "right", 68, 220],
  ["stays in the window at its edge", at(4, 300), "bottom", "bottom", 16, 358],
  ["goes to the side of a tall one", at(100, 0, 200, 800), "auto", "right", 318, 300],
])("the card %s", (_, target, wanted, placement, left, top) => {
  expect(placeTourCard(target, card, wanted, viewport)).toEqual({ placement, left, top });
});
