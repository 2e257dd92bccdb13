/*
 * Goal commands and updates are parsed here from typed text, and then read back from what the
 * writing functions make of them.
 */
import { expect, test } from "vitest";
import { goalCommandText, goalUpdateText, parseGoalCommand, readGoalUpdate } from ".";

/**
 * One character over GOAL_CONTRACT_FIELD_LIMIT: the marker's line leaves the goal, but its value
 * does not enter the contract.
 */
const long = "长".repeat(241);

test.each([
  ["写一份说明", { type: "not_goal" }],
  ["/goals 写", { type: "not_goal" }],
  ["/goal  ", { type: "invalid", reason: "目标不能为空，例如：/goal 完成登录页" }],
  ["/goal Resume", { type: "resume" }],
  ["/goal Ship", { type: "invalid", reason: "未知的 Goal 命令：Ship" }],
  ["/GOAL ship it", { type: "start", goal: "ship it" }],
  ["/goal\n@stop: 缺密码", { type: "invalid", reason: "目标不能为空，契约标记之外需要一行目标描述" }],
  [
    "/goal 迁移\r\n@Verify: 测试通过\n ＠stop：缺密码\n@stop: 别的\n@constraints:不改接口\n分两步",
    {
      type: "start",
      goal: "迁移\n分两步",
      contract: { verification: "测试通过", stopWhen: "缺密码", constraints: "不改接口" },
    },
  ],
  [`/goal 迁移\n@verify: ${long}\n@verify:`, { type: "start", goal: "迁移\n@verify:" }],
])("%j", (text, command) => expect(parseGoalCommand(text)).toEqual(command));

test("what is written for a goal sets up the same one", () => {
  const contract = { verification: "测试通过", constraints: "不改接口", stopWhen: "缺密码" };
  expect(parseGoalCommand(goalCommandText("迁移", contract))).toEqual({ type: "start", goal: "迁移", contract });
});

test("a change is read as it was written", () => {
  // The goal's second line begins like a budget but has no brace after it, so it stays in the
  // goal.
  const changes = {
    goal: "分两步：\n预算：另算",
    limits: { maxIterations: 20, maxTokens: null },
    contract: { stopWhen: "" },
  };
  expect(readGoalUpdate(goalUpdateText(changes))).toEqual(changes);
  // The braces satisfy the pattern, then JSON.parse throws and the patch is empty.
  expect(readGoalUpdate("/goal update\n预算：{坏}")).toEqual({});
});
