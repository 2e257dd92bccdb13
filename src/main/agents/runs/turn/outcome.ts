/** A run ends in one of three ways. These rules turn that into what is stored and shown. */
import type { SDKResultMessage } from "@riziro/shared/agent-messages";
import type { CompletionFields, EndReason } from "@riziro/shared/messages";
import type { Actor } from "@riziro/shared/provenance";

export type StopReason = "user" | "parent_cancel" | "delegation_cancel" | "quit";

export type RunOutcome =
  | { status: "completed" }
  | { status: "failed"; error: string; errorCode?: string | undefined }
  | { status: "stopped"; stopReason: StopReason; startedBy?: Actor };

const END_REASON_LABELS: Record<EndReason, string> = {
  stopped_by_user: "已手动停止",
  completed: "已完成",
  max_turns: "已达到最大轮次",
  max_budget: "已达到预算上限",
  max_tokens: "回复达到长度上限，发送“继续”可接着写",
  error: "执行出错",
  unknown: "意外结束",
};

export const isOfGoal = (startedBy: Actor | undefined): boolean =>
  startedBy?.type === "system" && startedBy.id === "goal";

/** For a turn that the program's end cut off, by a quit or by a crash. Not every message resumes a goal that rests. */
export const interruptedByExit = (startedBy: Actor | undefined): string =>
  isOfGoal(startedBy)
    ? "Riziro 已退出，Goal 被中断；发送“继续”或点“恢复”，就接着做"
    : "Riziro 已退出，任务被中断；发送消息即可继续";

const REASONS_OF_SUBTYPES = new Map<string | undefined, EndReason>([
  ["success", "completed"],
  ["error_max_turns", "max_turns"],
  ["error_max_budget_usd", "max_budget"],
  ["max_tokens", "max_tokens"],
  ["error_during_execution", "error"],
]);

export function resolveEndReason(end: {
  resultSubtype?: string | undefined;
  stopReason?: StopReason;
  startedBy?: Actor | undefined;
  hasError?: boolean;
}): { reason: EndReason; label: string } {
  const { resultSubtype, stopReason, startedBy, hasError } = end;
  if (stopReason && stopReason !== "user") {
    return { reason: "unknown", label: stopReason === "quit" ? interruptedByExit(startedBy) : "协作子任务已取消" };
  }
  const reason = stopReason
    ? "stopped_by_user"
    : (REASONS_OF_SUBTYPES.get(resultSubtype) ?? (hasError ? "error" : resultSubtype ? "unknown" : "completed"));
  return { reason, label: END_REASON_LABELS[reason] };
}

export type OutcomeSummary = CompletionFields & Required<Pick<CompletionFields, "endReason" | "endReasonLabel">>;

/** `result` is the runtime's last word, where it had one. */
export function summarizeRunOutcome(outcome: RunOutcome, result?: SDKResultMessage): OutcomeSummary {
  const resultSubtype = result?.subtype;
  const common = { outcomeStatus: outcome.status, stoppedByUser: false, ...(resultSubtype && { resultSubtype }) };
  switch (outcome.status) {
    case "completed":
      return { ...common, endReason: "completed", endReasonLabel: "" };
    case "stopped": {
      const { stopReason, startedBy } = outcome;
      const { reason, label } = resolveEndReason({ stopReason, startedBy });
      return {
        ...common,
        stoppedByUser: stopReason === "user",
        ...(stopReason.endsWith("_cancel") && { stopReason }),
        endReason: reason,
        endReasonLabel: label,
      };
    }
    case "failed": {
      // A runtime may call it a success that it has passed on a provider's refusal.
      const told = resultSubtype === "success" ? undefined : resultSubtype;
      const { reason, label } = resolveEndReason({ resultSubtype: told, hasError: true });
      const { error, errorCode } = outcome;
      const failure = { resultErrors: [error], ...(errorCode && { errorCode }) };
      return { ...common, ...failure, endReason: reason, endReasonLabel: label };
    }
  }
}
