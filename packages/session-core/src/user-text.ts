import { promptTextOf, type SDKMessage, type SDKUserMessage } from "@riziro/shared/agent-messages";
import { stripContextBlocks } from "@riziro/shared/sessions";

/** The goal runner sends these in the user's place, one for each round. */
export function isGoalIterationMessage(message: SDKMessage): message is SDKUserMessage {
  return message.type === "user" && Boolean(message._goalIteration) && !carriesToolResult(message);
}

export function carriesToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" && message.message.content;
  return Array.isArray(content) && content.some(({ type }) => type === "tool_result");
}

/** Written by a person, or for one by an automation. Runtimes send plain text in a user's name only on their own. */
export function isUserAuthoredMessage(message: SDKMessage): message is SDKUserMessage {
  return message.type === "user" && Array.isArray(message.message.content) && promptTextOf(message) !== undefined;
}

/** Notes that automations leave in a prompt for the program. */
const internalMark = /<!--(?:RIZIRO|WELTO)_\w+-->/g;

/** A prompt with its quotes and attached files. */
export const unmarkedPromptText = (message: SDKMessage) => (promptTextOf(message) ?? "").replace(internalMark, "");

/** What the person wrote, without what was added for the agent. */
export function userMessageTitleText(message: SDKMessage): string {
  return stripContextBlocks(unmarkedPromptText(message));
}
