interface ContextSegment<Message> {
  /** The message after which the context was cleared. The last segment has none, and may be empty. */
  dividerId?: string;
  messages: Message[];
}

export function splitAtDividers<Message extends { id: string }>(
  messages: readonly Message[],
  dividers: readonly string[],
): ContextSegment<Message>[] {
  const dividerIds = new Set(dividers);
  const segments: ContextSegment<Message>[] = [{ messages: [] }];
  for (const message of messages) {
    const segment = segments.at(-1)!;
    segment.messages.push(message);
    if (!dividerIds.has(message.id)) continue;
    segment.dividerId = message.id;
    segments.push({ messages: [] });
  }
  return segments;
}
