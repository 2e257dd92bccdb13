import type { SDKResultMessage } from "@riziro/shared/agent-messages";
import type { RunLimits } from "../contract";

/** Laid over the result that the turn would have had. */
export type FailedEnd = Required<Pick<SDKResultMessage, "subtype" | "is_error" | "terminal_reason" | "errors">>;

/** Zero, like anything else that is no amount, is no limit. */
export function usableLimits({ maxTurns = 0, maxBudgetUsd = 0 }: RunLimits = {}): RunLimits {
  return {
    ...(Number.isFinite(maxTurns) && maxTurns >= 1 && { maxTurns: Math.floor(maxTurns) }),
    ...(Number.isFinite(maxBudgetUsd) && maxBudgetUsd > 0 && { maxBudgetUsd }),
  };
}

/** For a runtime whose loop is ours. A limit that is reached stays reached. */
export function watchLimits(limits: RunLimits | undefined) {
  const { maxTurns = Infinity, maxBudgetUsd = Infinity } = usableLimits(limits);
  let replies = 0;
  let knownCostUsd = 0;
  let end: FailedEnd | undefined;

  const endBy = (reason: "max_turns" | "max_budget_usd", limit: string): FailedEnd => ({
    subtype: `error_${reason}`,
    is_error: true,
    terminal_reason: reason,
    errors: [`已达到 Agent ${limit}，已停止后续 prompt、工具调用与排队消息。`],
  });

  return {
    countReply(costUsd: number | undefined): void {
      knownCostUsd += costUsd || 0;
      if (++replies >= maxTurns) end ??= endBy("max_turns", `最大轮次限制（${maxTurns}）`);
      if (knownCostUsd >= maxBudgetUsd) end ??= endBy("max_budget_usd", `预算上限（$${maxBudgetUsd}）`);
    },
    reached: () => end,
  };
}
