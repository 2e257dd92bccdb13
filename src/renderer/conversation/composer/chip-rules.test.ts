/*
 * Checks what findTrigger reads from the text in front of the caret: first the kind and the query,
 * then whether the find is only a guess.
 */
import { expect, test } from "vitest";
import { CHIP_SIGN, findTrigger } from "./chip-rules";

test.each([
  ["看看@报告", "file", "报告"],
  ["＠", "file", ""],
  ["参考&周报", "session", "周报"],
  ["@R&D", "file", "R&D"],
  ["?a=1&b", undefined, undefined],
  ["/", "skill", ""],
  ["/goal", "skill", "goal"],
  ["/goal re", "goal", "re"],
  ["请 /goal re", undefined, undefined],
  ["/goal 重构", undefined, undefined],
  ["请用/周报", "skill", "周报"],
  ["用#数据库", "mcp", "数据库"],
  ["C#", undefined, undefined],
  ["看 src/main", undefined, undefined],
  ["</p", undefined, undefined],
  ["@资料/一月", "file", "资料/一月"],
  ["@报告 呢", undefined, undefined],
  [`@${CHIP_SIGN}`, undefined, undefined],
])("%s asks for %s", (before, kind, query) =>
  expect(findTrigger(before)).toEqual(kind && expect.objectContaining({ kind, query })),
);

test("a sign between two words may be a part of the sentence, and behind “用” it asks", () => {
  const isGuess = (before: string) => findTrigger(before)!.isGuess;
  expect(["图片/pdf", "请用/周报", "/pdf"].map(isGuess)).toEqual([true, false, false]);
  expect(["写信给li@example.com", "看@a.md", "README@报告"].map(isGuess)).toEqual([true, false, false]);
});
