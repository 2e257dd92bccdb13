import { expect, test } from "vitest";
import { searchPattern, snippetAround } from "./search-text";
import { titleFromText } from "./titles";

test.each([
  ["HELLO 世界", "说了一句 hello 世界 就走了", "hello 世界"],
  ["a.b(c", "找 A.B(C 而不是 axb(c", "A.B(C"],
  ["第二行", `${"长".repeat(99)}😀${"文".repeat(28)}\n第二行\n${"后".repeat(200)}`, "第二行"],
])("%s is found and marked in its snippet", (query, text, match) => {
  const found = searchPattern(query).exec(text)!;
  const { snippet, matchStart } = snippetAround(text, found.index, query.length);
  expect(snippet.slice(matchStart, matchStart + query.length)).toBe(match);
  expect(snippet.length).toBeLessThanOrEqual(query.length + 127);
  expect(snippet.startsWith("...")).toBe(found.index > 30);
  expect(snippet).not.toMatch(/\n|\p{Surrogate}/u);
});

test.each([
  [
    "- [合同.docx](2026/合同（终稿）.docx)：预付款 30% → **50%**\n- [纪要.docx](纪要(1).docx)：新建",
    "合同.docx：预付款 30% → 50% 纪要.docx：新建",
  ],
  ["| 文件 | 预付款 |\n|---|---|\n| 合同 | `50%` |\n\n## 差额", "文件 | 预付款 合同 | 50% 差额"],
  ["预付款 - 30% 或 a || b", "预付款 - 30% 或 a || b"],
])("a snippet of %j shows the words", (text, words) => {
  expect(snippetAround(text, text.indexOf("预付款"), 3).snippet.trim()).toBe(words);
});

test.each([
  ["  帮我\n写一份  周报 ", "帮我 写一份 周报"],
  [" \n", undefined],
  ["😀".repeat(50), `${"😀".repeat(40)}…`],
])("the title out of %j is %j", (text, title) => {
  expect(titleFromText(text)).toBe(title);
});
