/**
 * A runtime holds to the person's limits within one query, and the end of every background task begins another. So what
 * an agent has done since it was last spoken to is counted here, over all of them.
 */
import type { RunLimits } from "@riziro/agent-core/contract";
import { usableLimits } from "@riziro/agent-core/run-limits";
import { promptTextOf, type SDKMessage, type SDKResultMessage } from "@riziro/shared/agent-messages";

export type UnattendedWork = ReturnType<typeof createUnattendedWork>;

export function createUnattendedWork(limits: () => RunLimits) {
  const accounts = new Map<string, { replies: Set<unknown>; isOverBudget: boolean }>();

  return {
    forget: (sessionId: string) => void accounts.delete(sessionId),
    hear(sessionId: string, message: SDKMessage): void {
      if (promptTextOf(message) !== undefined) return void accounts.delete(sessionId);
      const account = accounts.get(sessionId) ?? { replies: new Set(), isOverBudget: false };
      accounts.set(sessionId, account);
      if (message.type === "result") account.isOverBudget ||= message.subtype === "error_max_budget_usd";
      const isReply = message.type === "assistant" && !message.parent_tool_use_id && !message._partial;
      if (isReply) account.replies.add(message.uuid);
    },

    /** As the runtime would say it. */
    reachedLimit(sessionId: string): SDKResultMessage | undefined {
      const { replies, isOverBudget } = accounts.get(sessionId) ?? {};
      const { maxTurns = Infinity, maxBudgetUsd } = usableLimits(limits());
      if (isOverBudget && maxBudgetUsd) return { type: "result", subtype: "error_max_budget_usd" };
      return replies && replies.size >= maxTurns ? { type: "result", subtype: "error_max_turns" } : undefined;
    },
  };
}
