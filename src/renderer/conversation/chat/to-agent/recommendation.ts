import { isRecord } from "@riziro/shared";
import type { ChatToolActivity } from "@riziro/shared/messages";
import { atom } from "jotai";
import type { Store } from "../../../state";

/** A model's advice to go on in Agent mode, until it is taken or closed. */
export const agentRecommendationAtom = atom<{ conversationId: string; reason: string; suggestedPrompt: string } | null>(
  null,
);

export function noteRecommendation(
  store: Store,
  conversationId: string,
  { toolName, result, isError }: ChatToolActivity,
): void {
  if (toolName !== "suggest_agent_mode" || !result || isError) return;
  try {
    const told: unknown = JSON.parse(result);
    const { type, reason, suggestedPrompt } = isRecord(told) ? told : {};
    if (type !== "agent_recommendation" || typeof reason !== "string" || typeof suggestedPrompt !== "string") return;
    store.set(agentRecommendationAtom, { conversationId, reason, suggestedPrompt });
  } catch {
    // A text that is no record recommends nothing.
  }
}
