import type { SDKMessage, SDKMessagePage } from "@riziro/shared/messages";

/** The end of a session's log, as far back as it has been read. */
export interface AgentHistory {
  readonly messages: readonly SDKMessage[];
  /** The place in the log of the first of them. */
  readonly startIndex: number;
  /** How long the log was. */
  readonly total: number;
  readonly hasMore: boolean;
}

/** An id that is the same for a message as it streams and as it is stored. */
export function stableMessageId(message: SDKMessage): string {
  return message.uuid ?? `${message.type}:${"subtype" in message ? message.subtype : ""}:${message._createdAt}`;
}

/** What only says how far something has come is not kept. */
export function isShownMessage(message: SDKMessage): boolean {
  if (message.isReplay) return false;
  if (message.type === "system") return message.subtype !== "init" && message.estimated_tokens === undefined;
  return message.type !== "tool_progress" && message.type !== "prompt_suggestion";
}

/** A message that has grown takes its own place. One that is whole is never replaced by a beginning of it. */
export function withLiveMessages(live: readonly SDKMessage[], arrived: readonly SDKMessage[]): readonly SDKMessage[] {
  const messages = [...live];
  for (const message of arrived) {
    const id = stableMessageId(message);
    const index = messages.findLastIndex((each) => stableMessageId(each) === id);
    if (index < 0) messages.push(message);
    else if (!message._partial || messages[index]!._partial) messages[index] = message;
  }
  return messages;
}

export function historyOf({ messages, startIndex, total, hasMore }: SDKMessagePage): AgentHistory {
  return { messages, startIndex, total, hasMore };
}

/**
 * Joins the end of the log to what is held of it; null when it is not known where they meet. That is where both have the
 * same message: a line of the log need not have become one. A message that is held already stays the same object, so that
 * it is not drawn again, and the history never reaches further back than it did.
 */
export function withNewest(held: AgentHistory, page: SDKMessagePage): AgentHistory | null {
  const places = new Map(held.messages.map((message, place) => [stableMessageId(message), place]));
  const heldIndexOf = (message: SDKMessage) => places.get(stableMessageId(message));
  const meeting = page.messages.findIndex((message) => heldIndexOf(message) !== undefined);
  if (meeting < 0 && page.startIndex <= held.startIndex) return historyOf(page);
  if (meeting < 0 && page.startIndex !== held.total) return null;

  const before = meeting < 0 ? held.messages : held.messages.slice(0, heldIndexOf(page.messages[meeting]!));
  const newest = page.startIndex < held.startIndex ? page.messages.slice(meeting) : page.messages;
  const messages = [...before, ...newest.map((message) => held.messages[heldIndexOf(message) ?? -1] ?? message)];
  const isSame = messages.length === held.messages.length && messages.every((each, at) => each === held.messages[at]);
  return isSame && page.total === held.total ? held : { ...held, messages, total: page.total };
}

export function withEarlier(held: AgentHistory, { messages, startIndex, hasMore }: SDKMessagePage): AgentHistory {
  return { ...held, messages: [...messages, ...held.messages], startIndex, hasMore };
}
