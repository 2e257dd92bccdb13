/** How a turn of an agent has ended, in words for the person. */
import { isPursued, type AgentGoal } from "../goals";
import type { CompletionFields, RunCompletion } from "../messages";
import type { AgentSessionRecord } from "./session-record";

const subtypeTexts: Readonly<Record<string, string>> = {
  error_max_turns: "任务被中断：已达到轮次上限。继续对话可让 Agent 接着完成。",
  error_max_budget_usd: "任务被中断：已达到预算上限。",
  error_during_execution: "任务执行过程中发生错误。",
  max_tokens: "任务被中断：已达到长度上限，可继续对话让 Agent 接着完成。",
};

/** Why a run has not come to its end, in words for the person. Nothing when it has, or when they stopped it. */
export function describeRunFailure(end: CompletionFields): string | undefined {
  const { endReason = "completed", resultSubtype = "success" } = end;
  if (end.stoppedByUser || (endReason === "completed" && resultSubtype === "success")) return undefined;
  const error = end.resultErrors?.map((text) => text.trim()).find(Boolean);
  if (error) return `任务执行出错：${error}`;
  if (endReason !== "completed") return end.endReasonLabel || "任务中断";
  return subtypeTexts[resultSubtype] ?? `任务异常结束（${resultSubtype}）`;
}

interface EndedTurn {
  end: RunCompletion;
  session: Partial<Pick<AgentSessionRecord, "title" | "sourceDelegationId" | "parentSessionId">>;
  goal: AgentGoal | null | undefined;
  /** The sessions that this one has handed work to. */
  children: readonly Pick<AgentSessionRecord, "delegationStatus" | "parentSessionId">[];
}

/** For somebody who looks elsewhere. Nothing while the work goes on, or when somebody else tells of its end. */
export function noticeOfEnd({ end, session, goal, children }: EndedTurn) {
  // After a goal's turn there is another one, or the goal itself tells of its end. What its children bring belongs to it.
  if (end.initiator === "goal" || (end.initiator === "delegation" && goal && isPursued(goal))) return undefined;
  // A child reports to its parent, and that tells the person when all is done.
  if (session.sourceDelegationId && session.parentSessionId && end.initiator !== "user") return undefined;
  const isSuccess = !end.stoppedByUser && describeRunFailure(end) === undefined;
  const isHalfway = children.some((child) => child.delegationStatus === "running" && child.parentSessionId);
  if (isSuccess && isHalfway) return undefined;
  return {
    isSuccess,
    title: isSuccess ? "Agent 任务完成" : "Agent 本轮结束",
    body: `[${session.title}] ${isSuccess ? "任务已完成" : end.endReasonLabel || "任务未完成"}`,
  };
}
