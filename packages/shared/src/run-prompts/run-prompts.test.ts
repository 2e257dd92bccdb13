import { expect, test } from "vitest";
import { SESSION_HANDOFF_PROMPT } from ".";

test("code finds the markers and the sections of a hand-off", () => {
  const lines = SESSION_HANDOFF_PROMPT.split("\n");
  expect([lines[0], lines.at(-1)]).toEqual(["<riziro_session_handoff>", "</riziro_session_handoff>"]);
  expect(lines.filter((line) => line.startsWith("## ")).map((line) => line.slice(3))).toEqual([
    "目标",
    "已完成",
    "关键决策",
    "已否决",
    "改动过的文件",
    "未完成",
    "下一步",
    "约束与注意事项",
  ]);
});
