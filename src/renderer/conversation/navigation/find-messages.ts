import { createMessageSearch, snippetOf } from "@riziro/shared/conversations";
import { splitAtMatches } from "../../lib/split-at-matches";
import type { ListedMessage } from "../../timeline/one-line/message-line";
import { spokenText } from "../../timeline/one-line/message-preview";

/** The messages that hold the words, as they are read; without words, the questions. */
export function findMessages<Message extends ListedMessage>(messages: readonly Message[], query: string): Message[] {
  if (!query) return messages.filter(({ role }) => role === "user");
  const search = createMessageSearch(query);
  return messages.filter((message) => search.isIn(spokenText(message), message.role === "user"));
}

/** Two narrow lines must reach the first match. */
const LEAD = 14;

/** The text around the first match, in pieces of which every second one is a match. */
export function matchedPieces(message: ListedMessage, query: string): string[] {
  const found = createMessageSearch(query).find(spokenText(message), message.role === "user");
  if (!found) return [spokenText(message)];
  const { snippet, matchStart } = snippetOf(found);
  const before = snippet.slice(0, matchStart);
  const lead = Array.from(before.replace(/^\.{3}/, ""))
    .slice(-LEAD)
    .join("");
  return splitAtMatches((lead === before ? "" : "…") + lead + snippet.slice(matchStart), query);
}
