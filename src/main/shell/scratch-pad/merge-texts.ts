import { diff3Merge } from "node-diff3";

/**
 * Puts together what two windows made of the same text, line by line. Where both changed the same lines, both versions
 * stay: one too many is easily deleted, a lost one cannot be brought back.
 */
export function mergeTexts(base: string, stored: string, written: string): string {
  if (stored === base) return written;
  const [before, ...sides] = [base, stored, written].map((text) => text.split("\n")) as [string[], string[], string[]];
  return diff3Merge(sides[0], before, sides[1])
    .flatMap(({ ok, conflict }) => ok ?? [...conflict!.a, ...conflict!.b])
    .join("\n");
}
