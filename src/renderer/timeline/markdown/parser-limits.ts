const mostCharacters = 20_000;
const mostMarks = 1_500;
/** Marks that the parser tries against each other. */
const mostPairedMarks = 400;
const deepNesting = /^(?:[ \t]{0,3}(?:>|[-*+][ \t]|\d{1,9}[.)][ \t])){32}|^[ \t]{100,}[-*+>\d]/m;

/**
 * The parser's work grows with the square of marks that it must match, and its stack with their depth. No text that
 * was written to be read comes near these limits in one block; one that does is shown as it stands.
 */
export function isTooHardToParse(source: string): boolean {
  if (source.length > mostCharacters || deepNesting.test(source)) return true;
  const count = (marks: RegExp) => source.match(marks)?.length ?? 0;
  return count(/[*_~[\]`$<|]|\\\(/g) > mostMarks || count(/\*+|~~|\[|(?<![\w}])_/g) > mostPairedMarks;
}
