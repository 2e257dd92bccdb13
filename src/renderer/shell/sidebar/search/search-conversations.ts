import type { ConversationMeta, ConversationSearchHit } from "@riziro/shared/messages";

export interface SearchResult {
  key: string;
  id: string;
  title: string;
  archived: boolean;
  /** The message in which it was found, unless that has been cut off since. */
  messageId?: string;
  /** A piece of a message that holds what was searched. */
  snippet?: { text: string; start: number; length: number };
}

export const SHORTEST_QUERY = 2;
const MOST_TITLES = 20;

/** Conversations with the words in their title, the newest first. */
export function searchTitles(conversations: readonly ConversationMeta[], query: string): SearchResult[] {
  const wanted = query.toLowerCase();
  return conversations
    .filter(({ title }) => title.toLowerCase().includes(wanted))
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .slice(0, MOST_TITLES)
    .map(({ id, title, archived = false }) => ({ key: id, id, title, archived }));
}

/** Hits in the text of messages. A conversation that was found by its title does not come again. */
export function contentResults(
  hits: readonly ConversationSearchHit[],
  titles: readonly SearchResult[],
): SearchResult[] {
  const found = new Set(titles.map(({ id }) => id));
  return hits
    .filter(({ conversationId }) => !found.has(conversationId))
    .map((hit, index) => ({
      key: `${hit.messageId}-${index}`,
      id: hit.conversationId,
      title: hit.conversationTitle,
      archived: hit.archived ?? false,
      ...(hit.version?.source !== "discarded" && { messageId: hit.messageId }),
      snippet: { text: hit.snippet, start: hit.matchStart, length: hit.matchLength },
    }));
}

/** The text in pieces; every second one is a place where the words stand. */
export function splitAtMatches(text: string, query: string): string[] {
  const lowerText = text.toLowerCase();
  const wanted = query.toLowerCase();
  // Some letters change their length in lower case; then the places would not fit.
  if (!wanted || lowerText.length !== text.length) return [text];
  const pieces: string[] = [];
  let from = 0;
  for (;;) {
    const at = lowerText.indexOf(wanted, from);
    if (at < 0) return [...pieces, text.slice(from)];
    pieces.push(text.slice(from, at), text.slice(at, at + wanted.length));
    from = at + wanted.length;
  }
}
