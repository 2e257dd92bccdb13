/*
 * Checks the search on small text pictures, in which the column and row of a letter become its
 * left and top.
 */
import { expect, test } from "vitest";
import { findNearestInDirection, type Place } from "./nearest";

/** Every letter is a place of one step by one step. */
const places = (picture: string): Place<string>[] =>
  picture
    .split("\n")
    .flatMap((row, top) =>
      [...row].flatMap((id, left) => (id === " " ? [] : [{ id, rect: { left, top, width: 1, height: 1 } }])),
    );

// In the fourth row `b` costs 3 and `a` costs 1 + 3 * 1 = 4, so `b` wins. In the fifth `b` is 5
// away and `a` wins. In the last, `a` is level with `o` and so not below it.
test.each([
  ["o a b", "right", "a"],
  ["a o", "left", "a"],
  ["a o", "right", undefined],
  ["o  b\n a", "right", "b"],
  ["o    b\n a", "right", "a"],
  ["a\no\nb", "previous", "a"],
  ["a\no\nb", "next", "b"],
  ["o a\n    b", "next", "b"],
] as const)("from o in %j to the %s lies %s", (picture, direction, expected) => {
  const all = places(picture);
  const origin = all.find(({ id }) => id === "o")!;
  expect(findNearestInDirection(origin, all, direction)?.id).toBe(expected);
});
