import { textsIn } from "../texts-in";
import type { SDKMessage } from "./sdk-message";

/** As the agent has read it, which can be more than the person wrote and sees. */
export const sentTextOf = (message: SDKMessage): string | undefined => message._promptText ?? promptTextOf(message);

/** Enough to know a text by; the end of a long one may lie elsewhere. */
const KNOWN_BY = 200;

/** Whether lines of a runtime's own record, each in JSON, hold what was said. */
export const isNotedIn = (record: string, message: SDKMessage): boolean =>
  record.includes(JSON.stringify((sentTextOf(message) ?? "").slice(0, KNOWN_BY)).slice(1, -1));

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
