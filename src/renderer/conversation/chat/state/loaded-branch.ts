/** The end of the active branch, as far back as it has been read, and how what is read later joins it. */
import type { BranchPage, ConversationMessage } from "@riziro/shared/conversations";

export interface LoadedBranch {
  readonly messages: readonly ConversationMessage[];
  readonly hasMore: boolean;
  readonly versions: Readonly<Record<string, readonly string[]>>;
}

/** Older messages stay when the newest hang under one of them. What did not change stays the same object. */
export function withNewest(held: LoadedBranch | null, { messages, hasMore, versions = {} }: BranchPage): LoadedBranch {
  if (!held) return { messages, hasMore, versions };
  const older = held.messages.slice(0, held.messages.findIndex(({ id }) => id === messages[0]?.parentId) + 1);
  const known = new Map(held.messages.slice(older.length).map((message) => [message.id, message]));
  const olderVersions = older.flatMap(({ id }) => (held.versions[id] ? [[id, held.versions[id]] as const] : []));
  return {
    // A stored message never changes: an edit is another one.
    messages: [...older, ...messages.map((message) => known.get(message.id) ?? message)],
    hasMore: older.length > 0 ? held.hasMore : hasMore,
    versions: { ...Object.fromEntries(olderVersions), ...versions },
  };
}

/** Nothing changes when the branch has become another one while they were read. */
export function withEarlier(held: LoadedBranch, beforeId: string, page: LoadedBranch | BranchPage): LoadedBranch {
  if (held.messages[0]?.id !== beforeId) return held;
  return {
    messages: [...page.messages, ...held.messages],
    hasMore: page.hasMore,
    versions: { ...page.versions, ...held.versions },
  };
}

/** Stands for a question from the key press until the host has stored it. */
export const temporaryIdOf = (runId: string) => `temp-${runId}`;

/** The stored question takes the place of the one that stood for it, and of what it is another wording of. */
export function withQuestion(held: LoadedBranch, question: ConversationMessage, temporaryId?: string): LoadedBranch {
  const messages = held.messages.filter(({ id }) => id !== temporaryId);
  if (messages.some(({ id }) => id === question.id)) return { ...held, messages };
  const parent = messages.findIndex(({ id }) => id === question.parentId);
  const before = question.parentId === null ? [] : parent === -1 ? messages : messages.slice(0, parent + 1);
  return { ...held, messages: [...before, question] };
}

export function upToQuestion(messages: readonly ConversationMessage[], questionId: string | undefined) {
  const end = messages.findLastIndex(({ id }) => id === questionId) + 1;
  return end === 0 || end === messages.length ? messages : messages.slice(0, end);
}
