/*
 * Merges two edits of one text: changes to different lines combine, changes to the same line give
 * undefined.
 */
import { expect, test } from "vitest";
import { mergeTexts } from "./merge-texts";

const base = "引言\n\n方法\n\n结论\n";
// The second result takes the line ends of theirs.
test.each([
  ["引言\n\n方法，我写的\n\n结论\n", "引言\n\n方法\n\n结论，它写的\n", "引言\n\n方法，我写的\n\n结论，它写的\n"],
  ["引言\n\n方法，我写的\n\n结论\n", "引言\r\n\r\n方法\r\n\r\n", "引言\r\n\r\n方法，我写的\r\n\r\n"],
  ["引言\n\n方法，我写的\n\n结论\n", "引言\n\n方法，它写的\n\n结论\n", undefined],
  ["引言\n\n方法，我写的\n\n结论\n", "", undefined],
])("%j and %j", (mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});
