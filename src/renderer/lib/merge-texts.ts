import { diff3Merge } from "node-diff3";
import { withLineEndsOf } from "./line-ends";

/** Beyond it the comparison would hold up the window. */
const MOST_LINES = 20_000;

const linesOf = (text: string) => text.replaceAll("\r\n", "\n").split("\n");

/** What two sides have made of the same text, together. Undefined where both have changed the same lines. */
export function mergeTexts(base: string, mine: string, theirs: string): string | undefined {
  if (mine === base) return theirs;
  if (theirs === base) return mine;
  const [before, ...sides] = [base, mine, theirs].map(linesOf) as [string[], string[], string[]];
  if (Math.max(before.length, ...sides.map(({ length }) => length)) > MOST_LINES) return undefined;
  const parts = diff3Merge(sides[0], before, sides[1]);
  if (parts.some(({ conflict }) => conflict)) return undefined;
  return withLineEndsOf(theirs, parts.flatMap(({ ok = [] }) => ok).join("\n"));
}
