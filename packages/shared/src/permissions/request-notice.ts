import type { AskUserRequest, ExitPlanModeRequest, PermissionRequest } from "../messages";
import { plainTextOf } from "../plain-text";

export type PersonRequest = PermissionRequest | AskUserRequest | ExitPlanModeRequest;

/** For somebody who looks elsewhere while an agent waits for them. */
export function noticeOfRequest(request: PersonRequest, sessionTitle = "未命名会话"): { title: string; body: string } {
  const [title, what] =
    "toolName" in request
      ? ["Agent 需要确认", plainTextOf(request.description)]
      : "questions" in request
        ? ["Agent 等待你的回答", plainTextOf(request.questions[0]?.question ?? "")]
        : ["Agent 计划待审批", "已完成计划，请选择如何继续"];
  return { title, body: `[${sessionTitle}] ${what}` };
}
