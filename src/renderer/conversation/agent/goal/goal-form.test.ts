/*
 * Checks that parseGoalLimitsForm turns typed limits into numbers or null, and that it throws the
 * message that fits the field when an entry is not allowed.
 */
import { expect, test } from "vitest";
import { parseGoalLimitsForm } from "./goal-form";

/**
 * The failure limit starts out filled, because an empty one is refused.
 */
const form = { maxIterations: "", maxDurationMinutes: "", maxConsecutiveFailures: "3", maxTokens: "" };
const none = { maxIterations: null, maxDurationMs: null, maxTokens: null, maxConsecutiveFailures: 3 };
const badDuration = "运行时长必须是有效正数，精确到毫秒且不能超出安全范围";

test.each([
  [{}, none],
  [
    { maxIterations: " 007 ", maxTokens: "5000" },
    { ...none, maxIterations: 7, maxTokens: 5000 },
  ],
  [{ maxDurationMinutes: "１。５" }, { ...none, maxDurationMs: 90_000 }],
  [{ maxDurationMinutes: "1.1" }, { ...none, maxDurationMs: 66_000 }],
])("%j", (typed, limits) => expect(parseGoalLimitsForm({ ...form, ...typed })).toEqual(limits));

// 0.00001 minutes are 0.6 ms, which would round to 1 but is not a whole millisecond.
test.each([
  [{ maxIterations: "0" }, "轮次上限必须是正整数"],
  [{ maxIterations: "1e3" }, "轮次上限必须是正整数"],
  [{ maxTokens: "1.0" }, "Token 上限必须是正整数"],
  [{ maxConsecutiveFailures: "" }, "连续无进展上限必须是正整数"],
  [{ maxDurationMinutes: ".5" }, badDuration],
  [{ maxDurationMinutes: "0.00001" }, badDuration],
  [{ maxDurationMinutes: "0" }, badDuration],
])("%j is refused", (typed, reason) => expect(() => parseGoalLimitsForm({ ...form, ...typed })).toThrow(reason));
