/*
 * Checks where a list of messages is cut, writing each message as one letter.
 */
import { expect, test } from "vitest";
import { splitAtDividers } from "./context-segments";

test.each([
  ["", "", ""],
  ["abcd", "x", "abcd"],
  ["abcde", "db", "ab/b cd/d e"],
  ["ab", "b", "ab/b "],
])("%j cut after %j is %j", (ids, dividers, expected) => {
  const segments = splitAtDividers(
    [...ids].map((id) => ({ id })),
    [...dividers],
  );
  // A segment becomes its letters, then a slash and its divider.
  const written = segments.map(
    ({ messages, dividerId }) => messages.map(({ id }) => id).join("") + (dividerId ? `/${dividerId}` : ""),
  );
  expect(written.join(" ")).toBe(expected);
});
