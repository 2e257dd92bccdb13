/*
 * Checks what a reader sees of a text cut off at different points while it is being written: open
 * marks are closed, and beginnings that mean nothing yet are held back.
 */
import { expect, test } from "vitest";
import { calmUnfinished, calmUnfinishedCode } from "./unfinished-text";

test.each([
  ["这是**重", "这是**重**"],
  ["这是**", "这是"],
  ["这是**重点*", "这是**重点**"],
  ["这是**重点**", "这是**重点**"],
  ["**甲 *乙", "**甲 *乙***"],
  ["**用 `npm i", "**用 `npm i`**"],
  ["用 `a**b` 和 2 * 3", "用 `a**b` 和 2 * 3"],
  ["见[文档](https://exa", "见文档"],
  ["一行\n-", "一行"],
  ["- 甲\n2.", "- 甲"],
  ["##", ""],
  ["表：\n| a | b |\n|--", "表："],
  ["由 $\\frac{a", "由"],
  ["由 $x$ 得\n$$\ny =", "由 $x$ 得"],
  ["得 \\begin{align} a &= b \\\\", "得"],
  ["只要 $5 就", "只要 $5 就"],
  ["- 甲\n  ```js\n  a ** `b", "- 甲\n  ```js\n  a ** `b"],
])("%j shows as %j", (text, shown) => expect(calmUnfinished(text)).toBe(shown));

test("the first marks of a closing fence are no code", () => {
  // In the last sample the backtick follows a letter, so that line is more than fence marks and
  // stays.
  expect(["a\n``", "a\n", "a`"].map(calmUnfinishedCode)).toEqual(["a", "a", "a`"]);
});
