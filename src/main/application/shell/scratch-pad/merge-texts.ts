import { diff3Merge } from "node-diff3";

/**
 * Puts together what two windows made of the same text, line by line. Where both changed the same lines, both versions
 * stay: one too many is easily deleted, a lost one cannot be brought back.
 */
export function mergeTexts(base: string, stored: string, written: string): string {
  if (stored === base) return written;
  const [before, ...sides] = [base, stored, written].map((text) => text.split("\n")) as [string[], string[], string[]];
  return diff3Merge(sides[0], before, sides[1])
    .flatMap(({ ok, conflict }) => ok ?? joined(conflict!.o, conflict!.a, conflict!.b))
    .join("\n");
}

/** Notes are saved while a line is still being typed, so that what stands beside it or began it counts as no change. */
function joined(before: string[], stored: string[], written: string[]): string[] {
  const beside = replaced(stored, before, written) ?? replaced(written, before, stored);
  if (beside) return beside;
  const isBeginning = (line: string) => line !== "" && written.some((longer) => longer.startsWith(line));
  return [...stored.filter((line) => !isBeginning(line)), ...written];
}

/** Undefined when `lines` no longer has them all in a row. */
function replaced(lines: string[], former: string[], next: string[]): string[] | undefined {
  if (former.length === 0) return undefined;
  const start = lines.findIndex((_, at) => former.every((line, index) => lines[at + index] === line));
  return start < 0 ? undefined : lines.toSpliced(start, former.length, ...next);
}
