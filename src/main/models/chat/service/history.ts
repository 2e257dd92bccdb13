import type { ConversationMessage } from "@riziro/shared/conversations";

interface ContextLimits {
  /** So many of the latest questions, with all that followed them. All when absent or negative. */
  contextLength?: number | undefined;
  /** The model forgets everything up to the last of these messages that stands on the branch. */
  contextDividers?: readonly string[] | undefined;
  modelId?: string;
}

/** With such a question in it the same service refuses every later conversation too. */
const isRefused = ({ errorCode, content, model }: ConversationMessage, modelId?: string) =>
  errorCode === "content_refused" && !content && model === modelId;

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
  const { contextLength, modelId } = limits;
  const refused = new Set(branch.flatMap((reply) => (isRefused(reply, modelId) ? [reply.parentId] : [])));
  const messages = afterDivider(branch, limits).filter(
    ({ id, role, content }) => !refused.has(id) && (role !== "assistant" || content.trim() !== ""),
  );
  if (typeof contextLength !== "number" || contextLength < 0) return messages;
  if (contextLength === 0) return [];
  const questions = messages.flatMap(({ role }, index) => (role === "user" ? [index] : []));
  return messages.slice(questions.at(-contextLength) ?? 0);
}
