/*
 * Checks the arithmetic of strokes and which pointers may write, without drawing anything.
 */
import { expect, test } from "vitest";
import { inkStrokeRadius, isInkPointer, smoothStroke, strokeBounds } from "./ink-strokes";

const point = (x: number, y = 0) => ({ x, y, pressure: 0.5 });

test("a stroke is as wide as the pen was pressed", () => {
  // No pressure counts as 0.45, so 4 × (0.35 + 0.405) = 3.02; 2 is capped at 1, so 4 × 1.25 = 5.
  expect([0, 0.5, 2].map((pressure) => inkStrokeRadius(pressure, 4))).toEqual([3.02, 3.2, 5]);
});

test("corners are cut, and a line of two points stays", () => {
  const points = [point(0), point(4), point(8)];
  expect(smoothStroke([point(0), point(4)])).toHaveLength(2);
  expect(smoothStroke(points, 1).map(({ x }) => x)).toEqual([0, 1, 3, 5, 7, 8]);
  // Two rounds double the points each time: 3, 6, 12.
  expect(smoothStroke(points)).toHaveLength(12);
});

test("the picture holds the ink and its margin", () => {
  expect(strokeBounds([{ points: [], size: 4 }])).toBeUndefined();
  // The reach is 5 at full pressure, plus 16 of padding: 100 - 21 = 79, and twice 21 is 42.
  expect(strokeBounds([{ points: [point(100, 50)], size: 4 }], 16)).toEqual({ x: 79, y: 29, width: 42, height: 42 });
});

test.each([
  ["pen", 0, true],
  ["mouse", 0.5, false],
  ["mouse", 0.53, true],
  ["mouse", 0, false],
  ["touch", 0.8, false],
])("a %s with pressure %d writes: %s", (pointerType, pressure, writes) =>
  expect(isInkPointer({ pointerType, pressure })).toBe(writes),
);
