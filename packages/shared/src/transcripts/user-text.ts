import { promptTextOf, type SDKMessage, type SDKUserMessage } from "@riziro/shared/agent-messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import { stripContextBlocks } from "@riziro/shared/sessions";

/** Stands in the user's place and is no prompt: a round of a goal begins, or the goal has been changed. */
export function isGoalNotice(message: SDKMessage): message is SDKUserMessage {
  const isMarked = Boolean(message._goalIteration || message._goalUpdate);
  return message.type === "user" && isMarked && !carriesToolResult(message);
}

export function carriesToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" && message.message.content;
  return Array.isArray(content) && content.some(({ type }) => type === "tool_result");
}

/** Written by a person, or for one by an automation. Runtimes send plain text in a user's name only on their own. */
export function isUserAuthoredMessage(message: SDKMessage): message is SDKUserMessage {
  return message.type === "user" && Array.isArray(message.message.content) && promptTextOf(message) !== undefined;
}

/** A prompt that an automation, another agent or a program has sent in the person's place. */
export function isRelayedUserMessage(message: SDKMessage): boolean {
  if (message.type !== "user") return false;
  const { author, source } = normalizeMessageProvenance(message._provenance) ?? {};
  if (author) return source?.type === "automation" || !["user", "unknown"].includes(author.type);
  const { content } = message.message;
  const isMarked = (text: string) => /<!--(?:RIZIRO|WELTO)_SCHEDULED_RUN-->/.test(text);
  return Array.isArray(content) && content.some((block) => block.type === "text" && isMarked(block.text));
}

/** Such a message stands where the person's words do, and somebody else has said it. */
export const isSaidByOthers = (message: SDKMessage): boolean => isGoalNotice(message) || isRelayedUserMessage(message);

/** Notes that automations leave in a prompt for the program. */
const internalMark = /<!--(?:RIZIRO|WELTO)_\w+-->/g;

/** A prompt with its quotes and attached files. */
export const unmarkedPromptText = (message: SDKMessage) => (promptTextOf(message) ?? "").replace(internalMark, "");

/** What the host puts around the task that one agent hands to another. */
const handover = /^你是 Riziro 协作 Agent。[^]*?\n\n## 子任务\n\n([^]*)\n\n## 输出要求\n[^]*$/;

/** What the person or the agent wrote, without what was added for the agent that reads it. */
export function userMessageTitleText(message: SDKMessage): string {
  return stripContextBlocks(unmarkedPromptText(message)).replace(handover, "$1");
}
