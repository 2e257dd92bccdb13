/*
 * Checks which dollars and brackets markFormulas rewrites as formulas and which it hands back
 * untouched, such as prices, shell variables, escapes, code and web addresses.
 */
import { expect, test } from "vitest";
import { markFormulas } from "./formula-marks";

test.each([
  ["设 $x$ 为 \\( a+b \\)", "设 $$ x $$ 为 $$ a+b $$"],
  ["\\[x^2\\] 与 $$y$$", "$$$ x^2 $$$ 与 $$$ y $$$"],
  ["$$\na % 注\n= b\n$$", "$$$ a = b $$$"],
  ["> $$\n> a\n> $$", "> $$$ a $$$"],
  ["当 $ n = 1 $ 时", "当 $$ n = 1 $$ 时"],
  ["花了 $5，所以 $2x$ 元", "花了 $5，所以 $$ 2x $$ 元"],
])("%j has formulas", (text, source) => expect(markFormulas(text)).toEqual({ source, hasFormula: true }));

test.each([
  "$5 和 $10",
  "$5和$10",
  "5$ 到 10$",
  "$5-$10",
  "**$5**，或 **$10**",
  "$HOME/$USER",
  "\\$a\\$",
  "`$a$` 与 `\\(a\\)`",
  "- ~~~\n  $a$\n  ~~~",
  "https://example.com/?$a$",
])("%j has none", (source) => expect(markFormulas(source)).toEqual({ source, hasFormula: false }));

test("prices in neighbouring cells are no formula", () => {
  // The two dollars pair up with "5 | 10" between them, and only the table flag makes the bar rule
  // that out.
  const row = "| $5 | 10$ |";
  expect(markFormulas(row, true)).toEqual({ source: row, hasFormula: false });
});
