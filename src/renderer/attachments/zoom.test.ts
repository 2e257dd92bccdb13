/*
 * Checks wheelFactor in its three delta modes and zoomedAt at both ends of its range.
 */
import { expect, test } from "vitest";
import { wheelFactor, zoomedAt } from "./zoom";

test.each([
  [128, 0, 0.915],
  [0, 0, 1],
  [-3, 1, 1.0657],
  [1, 2, 0.88],
])("a wheel delta of %d in mode %d scales by %d", (deltaY, deltaMode, factor) => {
  expect(wheelFactor({ deltaY, deltaMode })).toBeCloseTo(factor, 3);
});

// From 4 by 2 the scale stops at 5, a growth of 0.25, so x becomes 10 - 100 * 0.25 = -15.
test.each([
  [2, 2, { scale: 4, x: -90, y: -20 }],
  [4, 2, { scale: 5, x: -15, y: 10 }],
  [0.5, 0.9, { scale: 0.5, x: 10, y: 20 }],
])("from %d by %d the point under the pointer stays", (scale, factor, zoomed) => {
  expect(zoomedAt({ scale, x: 10, y: 20 }, factor, { x: 100, y: 40 })).toEqual(zoomed);
});
