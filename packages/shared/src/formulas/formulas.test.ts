/*
 * Each row gives a text, then the formulas expected in it, in order and as written; a row of text
 * alone expects none.
 */
import { expect, test } from "vitest";
import { formulasIn, writtenFormula } from ".";

// In "$5和$10" the second dollar stands before a digit, so it closes nothing.
test.each([
  ["设 $x$ 为 \\( a+b \\)", "$x$", "$a+b$"],
  ["\\[x^2\\] 与 $$y$$", "$$x^2$$", "$$y$$"],
  ["$$\na % 注\n= b\n$$", "$$a = b$$"],
  ["> $$\n> a\n> $$", "$$a$$"],
  ["当 $ n = 1 $ 时", "$n = 1$"],
  ["花了 $5，所以 $2x$ 元", "$2x$"],
  ["得\n\\begin{align}\na &= b \\\\\n- c\n\\end{align}", "$$\\begin{align} a &= b \\\\ - c \\end{align}$$"],
  ["| 距离 | 值 |\n|-|-|\n| $|x-y|$ | 2 |", "$|x-y|$"],
  ["$5 和 $10"],
  ["$5和$10"],
  ["5$ 到 10$"],
  ["$5-$10"],
  ["**$5**，或 **$10**"],
  ["$HOME/$USER"],
  ["\\$a\\$"],
  ["`$a$` 与 `\\(a\\)`"],
  ["- ~~~\n  $a$\n  ~~~"],
  ["https://example.com/?$a$"],
  ["| a | b |\n|-|-|\n| $5 | 10$ |"],
])("the formulas of %j", (text, ...formulas) => expect(formulasIn(text).map(writtenFormula)).toEqual(formulas));
