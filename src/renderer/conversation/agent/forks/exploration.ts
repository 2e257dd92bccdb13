import { textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";

export const BRANCH_TITLE = "探索分支";
export const SOURCE_LABEL = "主线探索节点";

const LONGEST_LABEL = 32;

/** The point from which a branch sets out is called by the first words of the reply there. */
export function explorationLabel(answer: string): string {
  const letters = Array.from(
    answer
      .replace(/[#*`>|]/g, "")
      .replace(/\s+/g, " ")
      .trim(),
  );
  return letters.length > LONGEST_LABEL
    ? `${letters.slice(0, LONGEST_LABEL).join("")}…`
    : letters.join("") || SOURCE_LABEL;
}

/** What the agent last said in a branch, after the messages that came from the main session. */
export function lastAssistantConclusion(messages: readonly SDKMessage[], sourceMessageId: string): string {
  const source = messages.findIndex(({ uuid }) => uuid === sourceMessageId);
  if (source < 0) return "";
  for (const message of messages.slice(source + 1).reverse()) {
    if (message.type !== "assistant" || message.parent_tool_use_id || message.error) continue;
    const text = textsIn(message.message.content).join("\n").trim();
    if (text) return text;
  }
  return "";
}
