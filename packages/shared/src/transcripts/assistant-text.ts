import type { SDKAssistantMessage } from "@riziro/shared/agent-messages";
import { textsIn } from "../texts-in";
import { splitThoughts } from "../thoughts";
import { summarizeToolUse } from "./tool-summary";

/** The texts of what the agent said to the user: half-streamed states and sub-agents are left out. */
export function assistantTexts(messages: readonly SDKAssistantMessage[]): string[] {
  return textsIn(blocksOf(messages))
    .map(withoutThoughts)
    .filter((text) => text !== "");
}

const withoutThoughts = (text: string) => textsIn(splitThoughts(text)).join("").trim();

interface AssistantText {
  text: string;
  /** One line for each tool that was used. */
  toolSummaries: string[];
}

export function collectAssistantText(messages: readonly SDKAssistantMessage[]): AssistantText {
  const toolUses = new Map<unknown, string>();
  for (const block of blocksOf(messages)) {
    // A message that was stored twice tells of the same use.
    if (block.type === "tool_use") toolUses.set(block.id || block, summarizeToolUse(block.name || "tool", block.input));
  }
  return { text: assistantTexts(messages).join("\n\n"), toolSummaries: [...toolUses.values()] };
}

function blocksOf(messages: readonly SDKAssistantMessage[]) {
  return messages
    .filter(({ _partial, parent_tool_use_id: parent }) => !_partial && !parent)
    .flatMap(({ message }) => (Array.isArray(message.content) ? message.content : []));
}
