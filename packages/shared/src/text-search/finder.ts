import { comparableText, type ComparableText, type TextPlace } from "./comparable-text";
import { expressionOfWords, WORD_SIGN } from "./word-edges";

export interface FindOptions {
  caseSensitive: boolean;
  wholeWord: boolean;
  regex: boolean;
}

export type TextFinder = (text: string) => TextPlace[];

/**
 * What finds the query in a text, place by place. Undefined for a query without words, and for an expression that is
 * none. An expression says itself what is equal, and so finds texts as they are written.
 */
export function createFinder(query: string, options: Partial<FindOptions> = {}): TextFinder | undefined {
  const { caseSensitive = false, wholeWord = false, regex = false } = options;
  if (regex) return expressionFinder(query, caseSensitive, wholeWord);
  const { text: sought } = comparableText(query, caseSensitive);
  return sought ? (written) => placesOf(sought, comparableText(written, caseSensitive), wholeWord) : undefined;
}

const isPartOfWord = (text: string, before: number, after: number) =>
  WORD_SIGN.test(text[before] ?? "") && WORD_SIGN.test(text[after] ?? "");

export function placesOf(sought: string, { text, placeOf }: ComparableText, wholeWord = false): TextPlace[] {
  const places: TextPlace[] = [];
  for (let from = text.indexOf(sought); from !== -1;) {
    const to = from + sought.length;
    const isMeant = !wholeWord || !(isPartOfWord(text, from - 1, from) || isPartOfWord(text, to - 1, to));
    if (isMeant) places.push(placeOf(from, to));
    from = text.indexOf(sought, isMeant ? to : from + 1);
  }
  return places;
}

function expressionFinder(source: string, caseSensitive: boolean, wholeWord: boolean): TextFinder | undefined {
  if (!source) return undefined;
  let pattern: RegExp;
  try {
    pattern = new RegExp(wholeWord ? expressionOfWords(source) : source, caseSensitive ? "g" : "gi");
  } catch {
    return undefined;
  }
  return (text) =>
    Array.from(text.matchAll(pattern), ({ index, 0: { length } }) => [index, index + length] as const).filter(
      ([from, to]) => to > from,
    );
}
