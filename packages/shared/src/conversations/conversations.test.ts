/*
 * Checks how messages are searched, how a hit is shown, and how a title is made from text. Queries
 * go through `createMessageSearch`, and what `find` returns goes on to `snippetOf`, so the two are
 * mostly tested together.
 */
import { expect, test } from "vitest";
import { createMessageSearch, snippetOf } from "./message-search";
import { titleFromText } from "./titles";

// In the third row the cut 30 places before the match falls between the two halves of 😀.
test.each([
  ["hello 世界", "说了一句 Hello 世界 就走了", "Hello 世界"],
  ["a.b(c", "找 A.B(C 而不是 axb(c", "A.B(C"],
  ["第二行", `${"长".repeat(99)}😀${"文".repeat(28)}\n第二行\n${"后".repeat(200)}`, "第二行"],
  ["重要条款", "其中**重要**条款", "重要条款"],
  ["甲方签订", "由[甲方](https://example.com/a)签订", "甲方签订"],
  ["(含税)100㎡", "共（**含税**）1００m²", "（含税）1００m²"],
  ["食用油", "⻝⽤`油`", "⻝⽤油"],
  ["résumé", "Re\u0301*sume*", "Re\u0301sume"],
  ["example.com/a", "由[甲方](https://example.com/a)签订", "example.com/a"],
  ["六十日 付款", "付款期限改为六十日", "付款"],
])("%s is found and marked in its snippet", (query, text, match) => {
  const { snippet, matchStart, matchLength } = snippetOf(createMessageSearch(query).find(text)!);
  expect(snippet.slice(matchStart, matchStart + matchLength)).toBe(match);
  // At most 30 before the match, 90 after it, one more where a character would be halved, and
  // twice three dots.
  expect(snippet.length).toBeLessThanOrEqual(matchLength + 127);
  expect(snippet.startsWith("...")).toBe(text.length > 100);
  // With the `u` flag a whole pair is one character, so only a lone half counts as a surrogate.
  expect(snippet).not.toMatch(/\n|\p{Surrogate}/u);
});

test.each([
  ["甲方乙方", "- 甲方\n- 乙方"],
  ["甲方乙方", "| 甲方 | 乙方 |\n|---|---|\n| 一 | 二 |"],
  ["总则第一条", "# 总则\n第一条"],
  ["六十日 付款", "付款期限"],
  ["", "甲方"],
])("%j is not found in %j", (query, text) => expect(createMessageSearch(query).find(text)).toBeUndefined());

test.each([
  [
    "- [合同.docx](2026/合同（终稿）.docx)：预付款 30% → **50%**\n- [纪要.docx](纪要(1).docx)：新建",
    "合同.docx：预付款 30% → 50% 纪要.docx：新建",
  ],
  ["| 文件 | 预付款 |\n|---|---|\n| 合同 | `50%` |\n\n## 差额", "文件 | 预付款 合同 | 50% 差额"],
  ["预付款 - 30% 或 a || b", "预付款 - 30% 或 a || b"],
])("a snippet of %j shows the words", (text, words) => {
  expect(snippetOf(createMessageSearch("预付款").find(text)!).snippet.trim()).toBe(words);
});

test("a person's own stars are no marks", () => {
  const { find } = createMessageSearch("宽");
  expect([true, false].map((isTyped) => find("长*宽*高", isTyped)?.text)).toEqual(["长*宽*高", "长宽高"]);
});

test("long runs of signs are no trouble", () => {
  // Each of the 20 lines has 10,000 signs that the pattern may pass over, and no x ever follows.
  expect(createMessageSearch("-*-*-*-*-*-*x").find(`${"-*".repeat(5_000)}\n`.repeat(20))).toBeUndefined();
});

// Each 😀 has a length of 2, so the last row shows that whole characters are counted.
test.each([
  ["  帮我\n写一份  周报 ", "帮我 写一份 周报"],
  [" \n", undefined],
  ["😀".repeat(50), `${"😀".repeat(40)}…`],
])("the title out of %j is %j", (text, title) => {
  expect(titleFromText(text)).toBe(title);
});
