import type { SDKResultMessage } from "@riziro/shared/agent-messages";

export { createWorkTime, type WorkTime } from "./work-time";

/** What may be used up until the person speaks again. Zero, like anything else that is no amount, is no limit. */
export interface RunLimits {
  /** Replies of the model. */
  maxTurns?: number | undefined;
  /** Only what is known to cost something counts. */
  maxBudgetUsd?: number | undefined;
}

/** Laid over the result that the turn would have had. */
export type FailedEnd = Required<Pick<SDKResultMessage, "subtype" | "is_error" | "terminal_reason" | "errors">>;

const endBy = (reason: "max_turns" | "max_budget_usd", limit: string): FailedEnd => ({
  subtype: `error_${reason}`,
  is_error: true,
  terminal_reason: reason,
  errors: [`已达到 Agent ${limit}，已停止后续 prompt、工具调用与排队消息。`],
});

/** The limits are asked for each time: the person may change them meanwhile. */
export function watchLimits(limits: () => RunLimits) {
  let replies = 0;
  let costUsd = 0;
  return {
    countReply: () => void replies++,
    countCost: (usd: number) => void (costUsd += usd),
    reached(): FailedEnd | undefined {
      const { maxTurns = 0, maxBudgetUsd = 0 } = limits();
      const most = Math.floor(maxTurns);
      if (most >= 1 && replies >= most) return endBy("max_turns", `最大轮次限制（${most}）`);
      if (maxBudgetUsd > 0 && costUsd >= maxBudgetUsd) return endBy("max_budget_usd", `预算上限（$${maxBudgetUsd}）`);
      return undefined;
    },
  };
}
