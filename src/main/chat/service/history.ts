import type { ConversationMessage } from "@riziro/shared/conversations";

interface ContextLimits {
  /** So many of the latest questions, with all that followed them. All when absent or negative. */
  contextLength?: number | undefined;
  /** The model forgets everything up to the last of these messages that stands on the branch. */
  contextDividers?: readonly string[] | undefined;
}

/** The part of a branch that the model is given. */
export function selectContextMessages(
  branch: readonly ConversationMessage[],
  { contextLength, contextDividers }: ContextLimits,
): ConversationMessage[] {
  const divider = branch.findLastIndex(({ id }) => contextDividers?.includes(id));
  const messages = branch
    .slice(divider + 1)
    .filter(({ role, content }) => role !== "assistant" || content.trim() !== "");
  if (typeof contextLength !== "number" || contextLength < 0) return messages;
  if (contextLength === 0) return [];
  const questions = messages.flatMap(({ role }, index) => (role === "user" ? [index] : []));
  return messages.slice(questions.at(-contextLength) ?? 0);
}
