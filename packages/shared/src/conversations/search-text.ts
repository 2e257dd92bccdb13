/** Finds the text as it was typed, in whatever case. The match is always as long as the query. */
export function searchPattern(query: string): RegExp {
  return new RegExp(query.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), "i");
}

const BEFORE = 30;
const AFTER = 90;

/** One line of text around a match, as lists of results show it. */
export function snippetAround(text: string, start: number, length: number): { snippet: string; matchStart: number } {
  const from = wholeCharacterFrom(text, Math.max(0, start - BEFORE));
  const to = wholeCharacterFrom(text, Math.min(text.length, start + length + AFTER));
  // One for one, so that the match stays where it is.
  return { snippet: text.slice(from, to).replace(/\s/g, " "), matchStart: start - from };
}

/** A place between the two halves of a character moves behind it. */
function wholeCharacterFrom(text: string, place: number): number {
  return /^[\udc00-\udfff]/.test(text.slice(place, place + 1)) ? place + 1 : place;
}
