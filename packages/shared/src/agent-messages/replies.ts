import { textsIn } from "../texts-in";
import type { SDKAssistantMessage, SDKMessage } from "./sdk-message";

/** What the agent itself says, not those who work for it, nor a failure. */
export const isMainReply = (message: SDKMessage): message is SDKAssistantMessage =>
  message.type === "assistant" && !message.parent_tool_use_id && !message.error;

export function replyText(messages: readonly SDKMessage[]): string {
  const blocks = messages.filter(isMainReply).flatMap(({ message }) => message.content);
  return textsIn(blocks).join("\n\n").trim();
}
