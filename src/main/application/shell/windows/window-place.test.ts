/*
 * Checks where windows are placed, as pure arithmetic on rectangles with no real desktop. Each row
 * gives a saved place or a source window together with the work areas, and expects exact bounds
 * back. The first work area counts as the primary display, so the order in these lists matters.
 */
import { expect, test } from "vitest";
import { boundsBeside, restoredBounds } from "./window-place";

const laptop = { x: 0, y: 0, width: 1440, height: 800 };
/**
 * Starts where the laptop ends and reaches 200 pixels above it, so a negative y is a valid place
 * here.
 */
const second = { x: 1440, y: -200, width: 1920, height: 1080 };
const saved = (x: number, y: number, width = 1000, height = 700) => ({
  x,
  y,
  width,
  height,
  isMaximized: true,
  isFullScreen: false,
});

test.each([
  ["no saved place", undefined, [laptop, second], { x: 20, y: 40, width: 1400, height: 720 }],
  ["a damaged one", { x: "12", y: 3 }, [laptop], { x: 20, y: 40, width: 1400, height: 720 }],
  ["on the second display", saved(1500, -100), [laptop, second], { x: 1500, y: -100, width: 1000, height: 700 }],
  ["the second display is gone", saved(1500, -100), [laptop], { x: 220, y: 50, width: 1000, height: 700 }],
  ["partly outside stays", saved(-300, 20), [laptop], { x: -300, y: 20, width: 1000, height: 700 }],
  ["the title bar above the screen", saved(10, -40, 1000, 700), [laptop], { x: 10, y: 0, width: 1000, height: 700 }],
  ["larger than its display", saved(0, 0, 5000, 3000), [laptop], { x: 0, y: 40, width: 1440, height: 720 }],
  ["smaller than allowed", saved(10, 10, 200, 100), [laptop], { x: 10, y: 10, width: 800, height: 600 }],
])("%s", (_, place, workAreas, expected) => {
  expect(restoredBounds(place, workAreas)).toEqual(expected);
});

// In the last row the offset gives 740, 230 and the minimum size stays 800 by 600, so the window
// is moved back to 640, 200 to fit.
test.each([
  ["aside", { x: 100, y: 50, width: 900, height: 620 }, { x: 140, y: 90, width: 900, height: 620 }],
  ["not beyond the display", { x: 20, y: 40, width: 1400, height: 740 }, { x: 60, y: 80, width: 1380, height: 720 }],
  ["not too small either", { x: 700, y: 190, width: 800, height: 600 }, { x: 640, y: 200, width: 800, height: 600 }],
])("a window beside another: %s", (_, source, expected) => {
  expect(boundsBeside(source, [laptop, second])).toEqual(expected);
});
