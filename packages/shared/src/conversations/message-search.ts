import { shownTextOf } from "../plain-text";
import { createWordFinder, wordsOf, writtenPattern, type TextPlace } from "../text-search";
import type { ConversationSearchHit } from "./records";

interface FoundText {
  text: string;
  /** Where in it the words stand. */
  places: readonly TextPlace[];
}

/** So much of a word tells most messages apart from those that hold it. */
const KEY_LENGTH = 16;
/** Marks of Markdown. */
const unread = ["*", "_", "~", "`", "\\", "[", "!", ">", "#", "|", "-"];
/** In signs. Without an end, a long row of dashes would be gone through from each of them. */
const WIDEST_GAP = 40;

interface MessageSearch {
  find(markdown: string, isTyped?: boolean): FoundText | undefined;
  /** Many times as fast, for who asks thousands at each key. */
  isIn(markdown: string, isTyped?: boolean): boolean;
}

/**
 * Finds what a reader sees of a message, also where some of the letters are bold or lead somewhere. What only stands in
 * its Markdown, such as the address of a link, is found as it was written.
 */
export function createMessageSearch(query: string): MessageSearch {
  const findIn = createWordFinder(query);
  const [key = ""] = wordsOf(query);
  const mayHold = new RegExp(
    writtenPattern(key.slice(0, KEY_LENGTH), {
      between(_, after) {
        const marks = unread.filter((mark) => mark !== after).map((mark) => `\\${mark}`);
        return `(?:[\\s\\u0300-\\u036f\\u00ad\\u200b-\\u200f\\u2060-\\u2064\\ufeff\\ufe00-\\ufe0f${marks.join("")}]|\\]\\([^)\\s]*\\)|<br>){0,${WIDEST_GAP}}`;
      },
    }),
  );
  const asWritten = new RegExp(query.trim().replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), "i");
  return {
    find(markdown, isTyped) {
      // Most hold nothing of it, and to compare each would take long.
      if (!key || !mayHold.test(markdown)) return undefined;
      const text = shownTextOf(markdown, isTyped);
      const places = findIn(text);
      if (places.length > 0) return { text, places };
      const { index, 0: written = "" } = asWritten.exec(markdown) ?? {};
      return index === undefined ? undefined : { text: markdown, places: [[index, index + written.length]] };
    },
    isIn(markdown, isTyped) {
      return key !== "" && (asWritten.test(markdown) || this.find(markdown, isTyped) !== undefined);
    },
  };
}

const BEFORE = 30;
const AFTER = 90;

type Snippet = Pick<ConversationSearchHit, "snippet" | "matchStart" | "matchLength">;

/** One line of text around the first match, as lists of results show it. */
export function snippetOf({ text, places }: FoundText): Snippet {
  const [start, end] = places[0]!;
  const before = inOneLine(text.slice(0, start).slice(-CONTEXT)).trimStart();
  const after = inOneLine(text.slice(end, end + CONTEXT)).trimEnd();
  const shownBefore = before.slice(wholeCharacterFrom(before, Math.max(0, before.length - BEFORE)));
  const shownAfter = after.slice(0, wholeCharacterFrom(after, Math.min(after.length, AFTER)));
  const front = (start > CONTEXT || shownBefore !== before ? "..." : "") + shownBefore;
  const match = inOneLine(text.slice(start, end));
  const isCut = end + CONTEXT < text.length || shownAfter !== after;
  return {
    snippet: front + match + shownAfter + (isCut ? "..." : ""),
    matchStart: front.length,
    matchLength: match.length,
  };
}

/** As much as blanks may take that do not stand in the snippet. */
const CONTEXT = 400;

const inOneLine = (text: string) => text.replace(/\s+/g, " ");

/** A place between the two halves of a character moves behind it. */
function wholeCharacterFrom(text: string, place: number): number {
  return /^[\udc00-\udfff]/.test(text.slice(place, place + 1)) ? place + 1 : place;
}
