import { createWordFinder } from "@riziro/shared/text-search";
import type { ListedSession, SessionType } from "../../../state";
import type { ContentHit } from "../../session-kinds";

/** Found by its title, or with a snippet by a message. */
export interface SearchResult extends Omit<ContentHit, "snippet">, Partial<Pick<ContentHit, "snippet">> {
  key: string;
  type: SessionType;
}

export const SHORTEST_QUERY = 2;
const MOST_TITLES = 20;

/** Sessions with the words in their title, the newest first. */
export function searchTitles(
  lists: Readonly<Record<SessionType, readonly ListedSession[]>>,
  query: string,
): SearchResult[] {
  const findIn = createWordFinder(query);
  return (["chat", "agent"] as const)
    .flatMap((type) =>
      lists[type]
        .filter(({ title, draft }) => !draft && findIn(title).length > 0)
        .map((session) => ({ ...session, type })),
    )
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .slice(0, MOST_TITLES)
    .map(({ type, id, title, archived = false }) => ({ key: id, type, id, title, archived }));
}

export type TypedHit = ContentHit & { type: SessionType };

/** Hits in the text of messages. A session that was found by its title does not come again. */
export function contentResults(hits: readonly TypedHit[], titles: readonly SearchResult[]): SearchResult[] {
  const found = new Set(titles.map(({ id }) => id));
  return hits.filter(({ id }) => !found.has(id)).map((hit, index) => ({ ...hit, key: `${hit.messageId}-${index}` }));
}
