import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { ContextMessage } from "./budget";

const NOTE = "[上一条回复说到这里被中断，没有说完。]";

/**
 * The library sends nothing of a reply that was stopped or has lost its connection, and the person still sees what stood
 * there: "the second one, please" would come without the proposals. Its own words are sent, and who answers them is told.
 */
export function withBrokenReplies(messages: ContextMessage[]): ContextMessage[] {
  if (!messages.some(isBroken)) return messages;
  return messages.map((message, place) => {
    if (isBroken(message)) return { ...message, content: wordsOf(message), stopReason: "stop" };
    const before = messages[place - 1];
    if (!before || !isBroken(before) || (message.role !== "user" && message.role !== "custom")) return message;
    const content = typeof message.content === "string" ? [textBlock(message.content)] : message.content;
    return { ...message, content: [textBlock(NOTE), ...content] };
  });
}

/** A reply that the library has asked for anew is not among the messages any more. */
const isBroken = (message: ContextMessage): message is AssistantMessage =>
  message.role === "assistant" &&
  (message.stopReason === "aborted" || message.stopReason === "error") &&
  wordsOf(message).length > 0;

const wordsOf = ({ content }: AssistantMessage) =>
  content.flatMap((block) => (block.type === "text" && block.text.trim() ? [textBlock(block.text)] : []));
const textBlock = (text: string) => ({ type: "text", text }) as const;
