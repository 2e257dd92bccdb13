/*
 * Applies what `changesBetween` finds to the old text and expects the new one. The second test
 * carries a position over two changes to see that a reader stays at the same line.
 */
import { Text, ChangeSet } from "@codemirror/state";
import { expect, test } from "vitest";
import { changesBetween } from "./replace-text";

const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, index) => `${word} ${index}`).join("\n");

// The 3000 lines that all differ need 6000 edits, more than the limit of 2000, so that pair is
// replaced by one change.
test.each([
  ["a\nb\nc", "a\nB\nc\nd"],
  ["", "一\n二"],
  ["一\n二\n", ""],
  [lines(3000, "old"), lines(3000, "new")],
  [lines(100, "same"), `begin\n${lines(100, "same")}\nend`],
])("a text becomes the other one", (before, after) => {
  const changes = ChangeSet.of(changesBetween(before, after), before.length);
  expect(changes.apply(Text.of(before.split("\n"))).toString()).toBe(after);
});

test("who reads between two changes keeps their place", () => {
  const before = lines(100, "line");
  const after = `new\n${before.replace("line 99", "last")}`;
  const changes = ChangeSet.of(changesBetween(before, after), before.length);
  expect(after.slice(changes.mapPos(before.indexOf("line 50")))).toMatch(/^line 50\n/);
});
