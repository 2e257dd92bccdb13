import type { ConversationMessage } from "@riziro/shared/conversations";

interface ContextLimits {
  /** So many of the latest questions, with all that followed them. All when absent or negative. */
  contextLength?: number | undefined;
  /** The model forgets everything up to the last of these messages that stands on the branch. */
  contextDividers?: readonly string[] | undefined;
}

export function afterDivider(
  branch: readonly ConversationMessage[],
  { contextDividers }: ContextLimits,
): readonly ConversationMessage[] {
  return branch.slice(branch.findLastIndex(({ id }) => contextDividers?.includes(id)) + 1);
}

/** The part of a branch that the model is given. */
export function selectContextMessages(
  branch: readonly ConversationMessage[],
  limits: ContextLimits,
): ConversationMessage[] {
  const { contextLength } = limits;
  const messages = afterDivider(branch, limits).filter(
    ({ role, content }) => role !== "assistant" || content.trim() !== "",
  );
  if (typeof contextLength !== "number" || contextLength < 0) return messages;
  if (contextLength === 0) return [];
  const questions = messages.flatMap(({ role }, index) => (role === "user" ? [index] : []));
  return messages.slice(questions.at(-contextLength) ?? 0);
}
