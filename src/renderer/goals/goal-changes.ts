/*
 * Turns an update of a goal, carried as text in a user message, into short Chinese sentences for
 * the conversation. The goal, its limits and its contract are each worded apart, and parts that
 * the update does not mention leave no text. The wording of a single limit can also be used alone.
 */
import type { SDKUserMessage } from "@riziro/shared/agent-messages";
import { durationText } from "@riziro/shared";
import { readGoalUpdate, type GoalLimits } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";

export const grouped = (count: number) => count.toLocaleString("en-US");

/**
 * The order of these keys is the order in which changed limits are listed.
 */
const limitsInWords: Record<keyof GoalLimits, { none: string; inWords(limit: number): string }> = {
  maxIterations: { none: "轮次不限", inWords: (limit) => `最多 ${limit} 轮` },
  maxDurationMs: { none: "时长不限", inWords: (limit) => `最长 ${durationText(limit)}` },
  maxTokens: { none: "Token 不限", inWords: (limit) => `最多 ${grouped(limit)} tokens` },
  maxConsecutiveFailures: { none: "", inWords: (limit) => `连续 ${limit} 轮无进展时停止` },
};

export function limitInWords(kind: keyof GoalLimits, limit: number | null | undefined): string {
  const { none, inWords } = limitsInWords[kind];
  // Zero is a limit like any other number; only null and undefined count as none.
  return typeof limit === "number" ? inWords(limit) : none;
}

/** What a line of the conversation tells of a change of the goal, one text for each part of it. */
export function goalChangesIn({ message: { content } }: SDKUserMessage): string[] {
  const [block] = Array.isArray(content) ? content : [];
  const { goal, limits = {}, contract } = readGoalUpdate(block?.type === "text" ? block.text : "");
  // Asks whether the key is there, not for its value: `{ maxTokens: null }` lifts a limit and has
  // to be told as "Token 不限".
  const kinds = (Object.keys(limitsInWords) as (keyof GoalLimits)[]).filter((kind) => kind in limits);
  const { verification, constraints, stopWhen } = contract ?? {};
  const rules = [
    verification && `验收：${verification}`,
    constraints && `约束：${constraints}`,
    stopWhen && `停止条件：${stopWhen}`,
  ];
  // A contract whose three fields are all empty means that they were cleared, which gets a
  // sentence of its own.
  return [
    goal && `目标改为：${draftInWords(goal)}`,
    kinds.length > 0 && `预算改为：${kinds.map((kind) => limitInWords(kind, limits[kind])).join(" · ")}`,
    ...(contract && !rules.some(Boolean) ? ["验收、约束和停止条件已清空"] : rules),
  ].filter((change) => typeof change === "string" && change !== "") as string[];
}
