/*
 * Checks the plain text functions behind the tool cards and rows, without rendering anything.
 * Tables of cases cover the folding of long output, the reading of search results and of key-value
 * rows, and the decision and gist drawn from a call.
 */
import { REFUSED_BY_PERSON } from "@riziro/shared/permissions";
import { expect, test } from "vitest";
import { decisionOn, gistOf } from "./call-outcome";
import { computeCollapsedOutput } from "./collapse-output";
import { parseKeyValueRows, parseWebSearchResults } from "./read-result";

/**
 * Each line is one character, so 99 lines come to 197 with their breaks. That is far below 3000,
 * and the line rule alone decides those cases.
 */
const lines = (count: number) => Array.from({ length: count }, () => "行").join("\n");

// The emoji take two UTF-16 units each. A cut at 4 units in "a😀😀" would split the second one, so
// it is dropped whole and "a😀…" remains.
test.each([
  ["15 lines", lines(15), {}, lines(15), false],
  ["16 lines", lines(16), {}, lines(15), true],
  ["more lines asked for", lines(99), { revealedLines: 65 }, lines(65), true],
  ["all asked for", lines(99), { revealedLines: Infinity }, lines(99), false],
  ["lines that do not count", lines(99), { foldByLines: false }, lines(99), false],
  ["one long line", "字".repeat(3001), {}, `${"字".repeat(3000)}…`, true],
  ["the beginning", `甲\n${lines(15)}`, { showsEnd: true }, lines(15), true],
  ["the beginning of a character", "😀😀a", { maxChars: 2, showsEnd: true }, "…a", true],
  ["a cut within a character", "a😀😀", { maxChars: 4 }, "a😀…", true],
])("folding %s", (_, content, rule, text, truncated) => {
  // Each case overrides just the limits it is about.
  const usual = { maxChars: 3000, previewLines: 15, foldByLines: true, revealedLines: 15 };
  expect(computeCollapsedOutput(content, { ...usual, ...rule })).toMatchObject({ text, truncated });
});

/**
 * The brackets in the address catch a link pattern that ends at the first closing bracket.
 */
const item = { title: "甲", url: "https://a.test/(1)", snippet: "摘要" };
test.each([
  [
    "**概要：** 晴\n\n**搜索结果：**\n1. [甲](https://a.test/(1))\n   摘要\n   score: 0.5\n",
    { summary: "晴", items: [item] },
  ],
  ["未找到相关结果。", { items: [] }],
  ['[{"title":"甲","link":"https://a.test/(1)","content":"摘要"},7,{}]', { items: [item] }],
  ["找到了\n\n1. **甲**\n见 https://a.test/(1)\n摘要", { items: [item] }],
  ["甲\nhttps://a.test", undefined],
])("search results in %j", (text, found) => expect(parseWebSearchResults(text)).toEqual(found));

// Numbers and booleans become text; a nested object or a bare array gives no rows at all.
test.each([
  ['{"温度":21,"晴":true}', ["温度=21", "晴=true"]],
  ['{"a":{"b":1}}', undefined],
  ["[1]", undefined],
])("rows in %s", (text, rows) => expect(parseKeyValueRows(text)?.map((row) => row.join("="))).toEqual(rows));

// The last two columns are decision and gist. Refused and aborted calls have a decision but no
// gist, while a rejected plan has both.
test.each([
  ["Bash", false, "(no output)", undefined, undefined],
  ["Bash", false, "89\n90\n\n[Showing lines 89-90 of 90. Full output: /tmp/a.log]", undefined, "90"],
  ["Bash", true, "(no output)\n\nCommand exited with code 2", undefined, "退出码 2"],
  ["Bash", true, "开始安装\n找不到 a\n\nCommand exited with code 3", undefined, "找不到 a"],
  ["Bash", true, `Exit code 1\n开始\n${lines(5_000)}\nError: 满了\n完`, undefined, "Error: 满了"],
  ["Read", true, "没有这个文件\n请换一个", undefined, "没有这个文件"],
  ["Bash", true, REFUSED_BY_PERSON, "已拒绝", undefined],
  ["Bash", true, "Operation aborted", "已取消", undefined],
  ["Bash", true, "第 1 项通过\n\nCommand aborted", "已取消", undefined],
  ["Bash", true, "Command aborted\n第 1 项通过", "已取消", undefined],
  ["Bash", true, "开始\n\nCommand timed out after 120 seconds", undefined, "120 秒后仍未结束，已被终止"],
  ["ExitPlanMode", true, "再加一步", "未批准", "再加一步"],
])("the line of %s (error: %s) that answered %j", (toolName, isError, result, decision, gist) => {
  const call = { id: "", toolName, input: {}, isDone: true, isError, result };
  expect([decisionOn(call), gistOf(call)]).toEqual([decision, gist]);
});
