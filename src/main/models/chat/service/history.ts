import type { ConversationMessage } from "@riziro/shared/conversations";
import { followRefusals } from "@riziro/shared/failures";

interface ContextLimits {
  /** So many of the latest questions, with all that followed them. All when absent or negative. */
  contextLength?: number | undefined;
  /** The model forgets everything up to the last of these messages that stands on the branch. */
  contextDividers?: readonly string[] | undefined;
  modelId?: string;
  /** What else stands at the places of the branch. */
  otherVersions?: readonly ConversationMessage[];
}

/** The messages of a branch with which this model's service would refuse every later question too. */
function refusedIn(branch: readonly ConversationMessage[], { otherVersions = [], modelId }: ContextLimits) {
  const isRefusal = ({ errorCode, content, model }: ConversationMessage) =>
    errorCode === "content_refused" && !content && model === modelId;
  const refusedElsewhere = new Set(otherVersions.filter(isRefusal).map(({ parentId }) => parentId));
  const refusals = followRefusals<ConversationMessage>();
  for (const message of branch) {
    const isOwn = message.model === modelId;
    if (message.role === "user") refusals.said(message);
    else if (isRefusal(message)) refusals.refuse();
    else if (!isOwn && refusedElsewhere.has(message.parentId)) {
      // Another model has answered instead, and that says nothing without the question.
      refusals.said(message);
      refusals.refuse();
    } else if (message.content && !refusals.answered(isOwn)) refusals.said(message);
  }
  return refusals.refused;
}

/** What the person has not cleared. Nothing else of a branch goes to any model, whatever it is asked for. */
export function afterDivider(
  branch: readonly ConversationMessage[],
  contextDividers: readonly string[] = [],
): readonly ConversationMessage[] {
  return branch.slice(branch.findLastIndex(({ id }) => contextDividers.includes(id)) + 1);
}

/** The part of a branch that the model is given. */
export function selectContextMessages(
  branch: readonly ConversationMessage[],
  limits: ContextLimits,
): ConversationMessage[] {
  const { contextLength, contextDividers } = limits;
  const refused = refusedIn(branch, limits);
  const messages = afterDivider(branch, contextDividers).filter(
    (message) => !refused.has(message) && (message.role !== "assistant" || message.content.trim() !== ""),
  );
  if (typeof contextLength !== "number" || contextLength < 0) return messages;
  if (contextLength === 0) return [];
  const questions = messages.flatMap(({ role }, index) => (role === "user" ? [index] : []));
  return messages.slice(questions.at(-contextLength) ?? 0);
}
