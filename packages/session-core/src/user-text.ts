import { promptTextOf, type SDKMessage, type SDKUserMessage } from "@riziro/shared/agent-messages";
import { stripContextBlocks } from "@riziro/shared/sessions";

/** The goal runner sends these in the user's place, one for each round. */
export function isGoalIterationMessage(message: SDKMessage): message is SDKUserMessage {
  return message.type === "user" && Boolean(message._goalIteration) && !carriesToolResult(message);
}

function carriesToolResult({ message: { content } }: SDKUserMessage): boolean {
  return Array.isArray(content) && content.some(({ type }) => type === "tool_result");
}

/** Written by a person, or for one by an automation. Runtimes send plain text in a user's name only on their own. */
export function isUserAuthoredMessage(message: SDKMessage): message is SDKUserMessage {
  return message.type === "user" && Array.isArray(message.message.content) && promptTextOf(message) !== undefined;
}

/** Notes that automations leave in a prompt for the program. */
const internalMark = /<!--(?:RIZIRO|WELTO)_\w+-->/g;

/** What the person wrote, without what was added for the agent. */
export function userMessageTitleText(message: SDKMessage): string {
  return stripContextBlocks((promptTextOf(message) ?? "").replace(internalMark, ""));
}
