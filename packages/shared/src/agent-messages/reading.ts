/** What a message tells: who speaks in it, what was said, called and used. */
import { followRefusals } from "../failures/refused-content";
import { normalizeMessageProvenance } from "../provenance";
import { textsIn } from "../texts-in";
import type { SDKAssistantMessage, SDKMessage, SDKSystemMessage, SDKTokenUsage } from "./sdk-message";

/** As the agent has read it, which can be more than the person wrote and sees. */
export const sentTextOf = (message: SDKMessage): string | undefined => message._promptText ?? promptTextOf(message);

/**
 * What a person wrote, or undefined for every other message: runtimes also send tool results, texts that they made up
 * and the prompts of sub-agents as messages of the user.
 */
export function promptTextOf(message: SDKMessage): string | undefined {
  if (message.type !== "user" || message.parent_tool_use_id || message.isSynthetic) return undefined;
  if (message._goalIteration || message._goalUpdate) return undefined;
  const { content } = message.message;
  if (typeof content === "string") return content;
  if (!Array.isArray(content) || content.some((block) => block?.type === "tool_result")) return undefined;
  const texts = textsIn(content);
  return texts.length > 0 ? texts.join("\n") : undefined;
}

/** What the agent itself says, not those who work for it, nor a failure. */
export const isMainReply = (message: SDKMessage): message is SDKAssistantMessage =>
  message.type === "assistant" && !message.parent_tool_use_id && !message.error;

export function replyText(messages: readonly SDKMessage[]): string {
  const blocks = messages.filter(isMainReply).flatMap(({ message }) => message.content);
  return textsIn(blocks).join("\n\n").trim();
}

/** The tools that the agent has called in this message. */
const callsIn = (said: SDKMessage) =>
  said.type === "assistant" ? said.message.content.flatMap((block) => (block.type === "tool_use" ? [block] : [])) : [];

export const callIdsOf = (said: SDKMessage): string[] => callsIn(said).map(({ id }) => id);
/** The calls whose results this message brings. */
export const answeredCallIdsOf = (said: SDKMessage): string[] =>
  said.type === "user" && Array.isArray(said.message.content)
    ? said.message.content.flatMap((block) => (block.type === "tool_result" ? block.tool_use_id : []))
    : [];
export const callNamesOf = (said: SDKMessage): string[] => callsIn(said).map(({ name }) => name);

/** Without what this model's service has refused, a question or what a call has brought. The person goes on seeing it. */
export function withoutRefused(messages: readonly SDKMessage[], modelId: string): SDKMessage[] {
  const refusals = followRefusals<SDKMessage>();
  let replyId: string | undefined;
  for (const message of messages) {
    const isReply = isMainReply(message);
    const isNewReply = isReply && (!message.message.id || message.message.id !== replyId);
    if (isReply) replyId = message.message.id;
    if (isNewReply && refusals.answered(message._channelModelId === modelId)) continue;
    // A call may have its result before the reply that makes it is whole: then the rest of that stands behind the result.
    if (isReply ? refusals.isInDoubt : message.type === "user" && !message.parent_tool_use_id) refusals.said(message);
    else if (message._errorCode === "content_refused" && message._channelModelId === modelId) refusals.refuse();
  }
  return messages.filter((message) => !refusals.refused.has(message));
}

/** The notice that a background task has ended. The agent answers it as it would a prompt, and it can begin a turn. */
export const isTaskEnd = (message: SDKMessage): message is SDKSystemMessage & { task_id: string } =>
  message.type === "system" && message.subtype === "task_trigger" && message.task_id !== undefined;

/** Something is said to the agent, which begins a turn or joins one. Those of a goal begin without a word of the person. */
export const beginsTurn = (message: SDKMessage): boolean =>
  promptTextOf(message) !== undefined || message._goalIteration !== undefined || isTaskEnd(message);

/** The last moment before the first message that goes: what a turn has settled is noted after its last message. */
export function timeOfCut(log: readonly SDKMessage[], keptCount: number): number {
  if (keptCount === log.length) return Date.now();
  return Math.max(log[keptCount - 1]?._createdAt ?? 0, (log[keptCount]!._createdAt ?? 0) - 1);
}

/** The run of which a stored message is. */
export const runOf = (message: SDKMessage): string | undefined =>
  normalizeMessageProvenance(message._provenance)?.runId;

/** What was used since the last message that tells of it. A turn ends with one, also when it is cut short. */
export const usageToldBy = (message: SDKMessage): SDKTokenUsage | undefined =>
  message.type === "result" ? message.usage : message._usage;
