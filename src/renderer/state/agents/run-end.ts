import type { CompletionFields } from "@riziro/shared/messages";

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
