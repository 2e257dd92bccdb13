/*
 * Pairs ways a run can end with the subtype of the runtime's last result, and checks the summary
 * that is stored and shown. An undefined subtype means that no result came at all.
 */
import { expect, test } from "vitest";
import { summarizeRunOutcome, type RunOutcome } from "./outcome";

const failed: RunOutcome = { status: "failed", error: "坏了" };

// A stop outranks the subtype: stopped by the user after error_max_turns still gives
// stopped_by_user. A failure keeps a telling subtype such as max_tokens, but overrides success.
test.each<[RunOutcome, string | undefined, object]>([
  [{ status: "completed" }, "success", { endReason: "completed", endReasonLabel: "" }],
  [failed, "success", { endReason: "error", resultSubtype: "success", resultErrors: ["坏了"] }],
  [failed, undefined, { endReason: "error", endReasonLabel: "执行出错" }],
  [failed, "max_tokens", { endReason: "max_tokens" }],
  [{ status: "stopped", stopReason: "user" }, "error_max_turns", { endReason: "stopped_by_user", stoppedByUser: true }],
  [
    { status: "stopped", stopReason: "quit", startedBy: { type: "system", id: "goal" } },
    undefined,
    { endReasonLabel: "Riziro 已退出，Goal 被中断；发送“继续”或点“恢复”，就接着做" },
  ],
  [
    { status: "stopped", stopReason: "delegation_cancel" },
    "success",
    { endReason: "unknown", endReasonLabel: "协作子任务已取消", stopReason: "delegation_cancel", stoppedByUser: false },
  ],
])("%j after the result %s", (outcome, subtype, fields) => {
  expect(summarizeRunOutcome(outcome, subtype ? { type: "result", subtype } : undefined)).toMatchObject(fields);
});
