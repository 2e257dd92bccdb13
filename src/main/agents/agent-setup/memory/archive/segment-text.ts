import { comparableText, type TextPlace } from "@riziro/shared/text-search";

/** Chinese is written without blanks: each character counts as a word here, and a word of several is a phrase of them. */
const runs = /\p{Script=Han}|[^\s\p{Script=Han}]+/gu;

export const segmentMemoryText = (text: string): string => (comparableText(text).text.match(runs) ?? []).join(" ");

/** Finds where words first stand in a text. */
export function createPlaceFinder(written: string): (word: string) => TextPlace | undefined {
  const { text, placeOf } = comparableText(written);
  return (word) => {
    const { text: sought } = comparableText(word);
    const from = sought ? text.indexOf(sought) : -1;
    return from < 0 ? undefined : placeOf(from, from + sought.length);
  };
}

export interface QueryTerm {
  /** As the person or the model wrote it. */
  word: string;
  /** For FTS5: the word's parts one behind another, and more letters may follow the last. */
  match: string;
}

export function queryTermsOf(query: string): QueryTerm[] {
  return query
    .replaceAll("\0", " ") // FTS5 would read no further.
    .split(/[\s，。、；：！？]+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
    .map(termOf);
}

const termOf = (word: string): QueryTerm => ({
  word,
  match: `"${segmentMemoryText(word).replaceAll('"', '""')}"*`,
});

/**
 * For when no text has the query as it was written: "服务器部署" also means "服务器用 docker 部署". Two characters in a row
 * do for a Chinese word, also for names that are in no dictionary; one alone stands in nearly every note.
 */
export function partsOf(query: string): QueryTerm[] {
  const words = query.toLowerCase().match(/\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu) ?? [];
  const parts = words.flatMap((word) => {
    const characters = /\p{Script=Han}/u.test(word) ? [...word] : [];
    return characters.length === 0 ? word : characters.slice(1).map((next, index) => characters[index]! + next);
  });
  return [...new Set(parts)].filter((part) => part.length > 1).map(termOf);
}
