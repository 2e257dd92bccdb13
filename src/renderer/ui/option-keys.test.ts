/*
 * Checks how keys move through a list: single keys by direction, skipping disabled options and
 * going round at the ends, and typed letters by the beginnings of labels.
 */
import type { KeyboardEvent } from "react";
import { expect, test } from "vitest";
import { createTypeahead, placeAfterKey } from "./option-keys";

/**
 * A label that begins with "-" makes a disabled option.
 */
const list = (...labels: string[]) => labels.map((label) => ({ value: label, label, disabled: label.startsWith("-") }));

test.each([
  ["ArrowDown", -1, 1],
  ["ArrowDown", 1, 3],
  ["ArrowDown", 3, 1],
  ["ArrowUp", -1, 3],
  ["ArrowUp", 1, 3],
  ["Home", 3, 1],
  ["End", 1, 3],
  ["a", 1, undefined],
])("%s leads from %i to %s, past what is disabled", (key, from, to) => {
  expect(placeAfterKey(list("-", "one", "-", "two", "-"), from, key)).toBe(to);
});

test("no key leads anywhere in a list where nothing can be chosen", () => {
  expect(placeAfterKey(list("-", "-"), -1, "ArrowDown")).toBeUndefined();
  expect(placeAfterKey([], -1, "End")).toBeUndefined();
});

// "b" finds Berlin, a second "b" moves on to Bern, and "a" makes "ba", which finds Basel. After a
// pause of 1800 ms "c" starts a new word.
test("typed letters lead to the option that begins with them", () => {
  const options = list("Berlin", "Bern", "Basel", "-Bonn", "Chur");
  const typeahead = createTypeahead();
  let place = -1;
  // A key that finds nothing leaves the place where it was, as "x" does at the end.
  const type = (key: string, timeStamp: number) =>
    (place = typeahead(options, place, { key, timeStamp } as KeyboardEvent) ?? place);

  expect(type("b", 0)).toBe(0);
  expect(type("b", 100)).toBe(1);
  expect(type("a", 200)).toBe(2);
  expect(type("c", 2_000)).toBe(4);
  expect(type("x", 4_000)).toBe(4);
});
