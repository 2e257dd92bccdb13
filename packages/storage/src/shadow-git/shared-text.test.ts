/*
 * Tests how lines written by two sides come together: withInsertions keeps the old text and adds
 * what is new, mergeTexts carries two changes of a common text over. Both give undefined where
 * they cannot.
 */
import { expect, test } from "vitest";
import { mergeTexts, withInsertions } from "./shared-text";

// In the second case "let x = 2;" shares 9 letters with the replaced line and "// mine" none, so
// only "// mine" stays.
test.each([
  ["a line behind a changed one", "一\n二\n末行", "一\n二x\n末行\n我的\n", "一\n二\n末行\n我的\n"],
  ["a line before a changed one", "let x = 1;\nend\n", "// mine\nlet x = 2;\nend\n", "let x = 1;\n// mine\nend\n"],
  ["lines that somebody else took away", "a\nb\nc\n", "a\nnew\nc\n", "a\nb\nc\n"],
  ["no text at all", "\0a", "\0b\nc", undefined],
])("%s", (_, before, after, whole) => {
  expect(withInsertions(Buffer.from(before), Buffer.from(after))?.toString()).toBe(whole);
});

const merge = (...texts: string[]) => {
  const [common, one, other] = texts.map((text) => Buffer.from(text)) as [Buffer, Buffer, Buffer];
  return mergeTexts(common, one, other)?.toString();
};

test.each([
  ["a line put behind a changed one", "a\nb\n", "a\nb\nmine\n", "a\nB\n", "a\nB\nmine\n"],
  ["two that were put in the same place", "a\n", "a\nmine\n", "a\nold\n", "a\nmine\nold\n"],
  ["the same change twice", "a\nb\nc\n", "A\nb\nC\n", "A\nb\nc\n", "A\nb\nC\n"],
  ["lines gone from both ends", "a\nb\nc\nd\n", "b\nc\nd\n", "a\nb\nc\n", "b\nc\n"],
  ["what Windows writes", "a\r\nb\r\nc\r\n", "A\r\nb\r\nc\r\n", "a\r\nb\r\nC", "A\r\nb\r\nC"],
  ["one line in two ways", "a\nb\n", "a\nmine\n", "a\nold\n", undefined],
  ["changed lines side by side", "a\nb\n", "a\nmine\n", "old\nb\n", undefined],
  ["a line put among others that go", "a\nb\nc\n", "a\nb\nmine\nc\n", "a\n", undefined],
])("merges %s", (_, common, one, other, merged) => {
  expect(merge(common, one, other)).toBe(merged);
});
