import { createTextSearch, searchPattern, snippetAround } from "@riziro/shared/conversations";
import type { ListedMessage } from "../../timeline/one-line/message-line";
import { spokenText } from "../../timeline/one-line/message-preview";

/** The messages that hold the words, in whatever case; without words, the questions. */
export function findMessages<Message extends ListedMessage>(messages: readonly Message[], query: string): Message[] {
  if (!query) return messages.filter(({ role }) => role === "user");
  const findIn = createTextSearch(query);
  return messages.filter((message) => findIn(message.content) && findIn(spokenText(message)));
}

/** Two narrow lines must reach the first match. */
const LEAD = 14;

/** The text around the first match, in pieces of which every second one is a match. */
export function matchedPieces(message: ListedMessage, query: string): string[] {
  const text = spokenText(message);
  const pattern = createTextSearch(query)(text) ?? searchPattern(query);
  const { index: start = 0, 0: match = "" } = pattern.exec(text) ?? {};
  const { snippet, matchStart } = snippetAround(text, start, match.length);
  const lead = Array.from(snippet.slice(0, matchStart).replace(/^\.{3}/, ""))
    .slice(-LEAD)
    .join("");
  const pieces = (lead + snippet.slice(matchStart)).split(new RegExp(`(${pattern.source})`, "i"));
  return lead.length < start ? pieces.with(0, `…${pieces[0]}`) : pieces;
}
