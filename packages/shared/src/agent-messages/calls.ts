import type { SDKMessage } from "./sdk-message";

/** Of the tools that the agent has called in this message. */
export const callIdsOf = (said: SDKMessage): string[] =>
  said.type === "assistant" ? said.message.content.flatMap((block) => (block.type === "tool_use" ? block.id : [])) : [];
