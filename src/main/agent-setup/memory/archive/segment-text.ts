/** Chinese is written without blanks: each character counts as a word here, and a word of several is a phrase of them. */
const runs = /\p{Script=Han}|[^\s\p{Script=Han}]+/gu;

export const segmentMemoryText = (text: string): string => (text.match(runs) ?? []).join(" ");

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
    .map((word) => ({ word, match: `"${segmentMemoryText(word).replaceAll('"', '""')}"*` }));
}
