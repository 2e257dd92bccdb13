import type { ConversationSearchHit } from "./records";

/** Finds the text as it was typed, in whatever case. The match is always as long as the query. */
export function searchPattern(query: string): RegExp {
  return new RegExp(query.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), "i");
}

/**
 * Finds texts that hold the query as it was typed, or else all of its words, wherever they stand. The answer finds what
 * is to be marked there.
 */
export function createTextSearch(query: string): (text: string) => RegExp | undefined {
  const phrase = searchPattern(query);
  const words = wordsOf(query).map(searchPattern);
  const anyWord = new RegExp(words.map(({ source }) => source).join("|"), "i");
  return (text) => {
    if (phrase.test(text)) return phrase;
    return words.length > 0 && words.every((word) => word.test(text)) ? anyWord : undefined;
  };
}

/** The longest first: one can be the beginning of another. */
export const wordsOf = (query: string): string[] =>
  query
    .split(/\s+/)
    .filter(Boolean)
    .sort((one, other) => other.length - one.length);

const BEFORE = 30;
const AFTER = 90;

type Snippet = Pick<ConversationSearchHit, "snippet" | "matchStart" | "matchLength">;

/** One line of text around a match, as lists of results show it: in words, without the signs of Markdown. */
export function snippetAround(text: string, start: number, length: number): Snippet {
  const end = start + length;
  const before = inWords(`\n${text}`.slice(Math.max(0, start - CONTEXT), start + 1)).trimStart();
  const after = inWords(text.slice(end, end + CONTEXT));
  const shownBefore = before.slice(wholeCharacterFrom(before, Math.max(0, before.length - BEFORE)));
  const shownAfter = after.slice(0, wholeCharacterFrom(after, Math.min(after.length, AFTER)));
  const front = (start > CONTEXT || shownBefore !== before ? "..." : "") + shownBefore;
  const isCut = end + CONTEXT < text.length || shownAfter !== after;
  // The match stays as it was found, and so in its place.
  const match = text.slice(start, end).replace(/\s/g, " ");
  return { snippet: front + match + shownAfter + (isCut ? "..." : ""), matchStart: front.length, matchLength: length };
}

/** As much as the signs may take that do not stand in the snippet, addresses of links above all. */
const CONTEXT = 400;

/** What marks a line is only taken for that behind a line break: a part can begin anywhere. */
const inWords = (markdown: string): string =>
  markdown
    .replace(/(?<=\n)[ \t]*\|?[ \t:|-]*--[ \t:|-]*(?=\n|$)/g, "")
    .replace(/(?<=\n)[ \t]*\||\|[ \t]*(?=\n)/g, "")
    .replace(/(?<=\n)[ \t]*(?:#{1,6}|>|[-*+])[ \t]+/g, "")
    .replace(/!?\[([^\]\n]*)\]\((?:[^()\n]|\([^()\n]*\))*\)/g, "$1")
    .replace(/\*\*|~~|`+/g, "")
    .replace(/\s+/g, " ");

/** A place between the two halves of a character moves behind it. */
function wholeCharacterFrom(text: string, place: number): number {
  return /^[\udc00-\udfff]/.test(text.slice(place, place + 1)) ? place + 1 : place;
}
