import { comparableText, type TextPlace } from "./comparable-text";
import { placesOf, type TextFinder } from "./finder";

/** The longest first: one can be the beginning of another. */
export const wordsOf = (query: string): string[] =>
  query
    .split(/\s+/)
    .map((word) => comparableText(word).text)
    .filter(Boolean)
    .sort((one, other) => other.length - one.length);

/** Finds the words together, or else each of them, wherever it stands. A text that lacks one has no places. */
export function createWordFinder(query: string): TextFinder {
  const { text: phrase } = comparableText(query);
  const words = wordsOf(query);
  return (written) => {
    if (!phrase) return [];
    const text = comparableText(written);
    const together = placesOf(phrase, text);
    if (together.length > 0 || words.length < 2) return together;
    const each = words.map((word) => placesOf(word, text));
    return each.every((places) => places.length > 0) ? withoutOverlaps(each.flat()) : [];
  };
}

function withoutOverlaps(places: readonly TextPlace[]): TextPlace[] {
  let end = 0;
  return places
    .toSorted((one, other) => one[0] - other[0] || other[1] - one[1])
    .filter(([from, to]) => from >= end && (end = to));
}
