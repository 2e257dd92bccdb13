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
  const heldIds = held.messages.map(stableMessageId);
  const known = new Set(heldIds);
  const meeting = page.messages.findIndex((message) => known.has(stableMessageId(message)));
  if (meeting < 0 && page.startIndex <= held.startIndex) return historyOf(page);
  if (meeting < 0 && page.startIndex !== held.total) return null;

  const place = meeting < 0 ? heldIds.length : placeOfRun(page.messages.slice(meeting).map(stableMessageId), heldIds);
  const again = Map.groupBy(held.messages.slice(place), stableMessageId);
  const newest = page.startIndex < held.startIndex ? page.messages.slice(meeting) : page.messages;
  const messages = [
    ...held.messages.slice(0, place),
    ...newest.map((message) => again.get(stableMessageId(message))?.shift() ?? message),
  ];
  const isSame = messages.length === held.messages.length && messages.every((each, at) => each === held.messages[at]);
  return isSame && page.total === held.total ? held : { ...held, messages, total: page.total };
}

/** Where the list goes on like this. Old logs have several messages under one id, and a Core may give one twice. */
function placeOfRun(run: readonly string[], list: readonly string[]): number {
  const lengthAt = (place: number) => {
    const end = run.findIndex((id, index) => id !== list[place + index]);
    return end < 0 ? run.length : end;
  };
  const places = list.flatMap((id, place) => (id === run[0] ? { place, length: lengthAt(place) } : []));
  return places.reduce((best, each) => (each.length >= best.length ? each : best)).place;
}

export function withEarlier(held: AgentHistory, { messages, startIndex, hasMore }: SDKMessagePage): AgentHistory {
  return { ...held, messages: [...messages, ...held.messages], startIndex, hasMore };
}
