/*
 * Feeds cleanSuggestion raw model answers after one fixed prompt; the last row repeats that prompt
 * but for a space and a full stop, so nothing may remain.
 */
import { expect, test } from "vitest";
import { cleanSuggestion } from "./rules";

test.each([
  ["1. 建议：试试运行测试。", "试试运行测试"],
  ["```text\r\n\r\n“补上 `login` 的**测试**？”\r\n第二行\r\n```", "补上 login 的测试"],
  ["word ".repeat(20), "word ".repeat(12).trim()],
  ['{"suggestion":"运行测试"}', undefined],
  ["点击 <a href=x>这里", undefined],
  ["好的！", undefined],
  ["无", undefined],
  ["修复 登录。", undefined],
])("of the answer %j the suggestion is %j", (answer, suggestion) => {
  expect(cleanSuggestion(answer, "修复登录")).toBe(suggestion);
});
