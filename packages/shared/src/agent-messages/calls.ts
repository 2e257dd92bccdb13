import type { SDKMessage } from "./sdk-message";

/** The tools that the agent has called in this message. */
const callsIn = (said: SDKMessage) =>
  said.type === "assistant" ? said.message.content.flatMap((block) => (block.type === "tool_use" ? [block] : [])) : [];

export const callIdsOf = (said: SDKMessage): string[] => callsIn(said).map(({ id }) => id);
export const callNamesOf = (said: SDKMessage): string[] => callsIn(said).map(({ name }) => name);
