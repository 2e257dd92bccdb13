/** Texts in which the person was writing while a command of the agent changed them too. */
import { diffLines } from "diff";

/** Byte by byte, so that any encoding comes back as it was. */
const textOf = (bytes: Buffer) => bytes.toString("latin1");
const isText = (bytes: Buffer) => !bytes.includes(0);
const linesIn = (text: string) => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
const MOST_COMPARED = 1_000_000;
const LONGEST_MS = 5000;

/** What was there before, with the lines that have come in since. Undefined for what is no text. */
export function withInsertions(before: Buffer, after: Buffer): Buffer | undefined {
  if (!isText(before) || !isText(after)) return undefined;
  let text = "";
  const insert = (lines: readonly string[]) => {
    if (lines.length > 0 && text !== "" && !text.endsWith("\n")) text += "\n";
    text += lines.join("");
  };
  const parts = diffLines(textOf(before), textOf(after));
  for (const [index, { value, added }] of parts.entries()) {
    const replaced = parts[index - 1];
    if (!added) text += value;
    else insert(withoutSuccessors(linesIn(value), replaced?.removed ? linesIn(replaced.value) : []));
  }
  return Buffer.from(text, "latin1");
}

/** The new lines, without those that the replaced ones have most likely become. */
function withoutSuccessors(lines: string[], replaced: readonly string[]): string[] {
  if (lines.length * replaced.length > MOST_COMPARED) return lines.slice(replaced.length);
  return replaced.reduce((left, former) => {
    const likeness = left.map((line) => alikeIn(former.trim(), line.trim()));
    return left.toSpliced(likeness.indexOf(Math.max(...likeness)), 1);
  }, lines);
}

/** So many letters have they in common at both ends. */
function alikeIn(one: string, other: string): number {
  const most = Math.min(one.length, other.length);
  let start = 0;
  while (start < most && one[start] === other[start]) start++;
  let end = 0;
  while (end < most - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  return start + end;
}

interface Hunk {
  /** The lines of the common text that it replaces. */
  start: number;
  end: number;
  lines: string[];
}

function hunksOf(common: string, changed: string): Hunk[] | undefined {
  const hunks: Hunk[] = [];
  let place = 0;
  for (const { value, added, removed } of diffLines(common, changed, { timeout: LONGEST_MS }) ?? []) {
    const lines = linesIn(value);
    const last = hunks.at(-1);
    const hunk = last?.end === place ? last : { start: place, end: place, lines: [] };
    if ((added || removed) && hunk !== last) hunks.push(hunk);
    if (added) hunk.lines.push(...lines);
    else place += lines.length;
    if (removed) hunk.end = place;
  }
  return place === linesIn(common).length ? hunks : undefined;
}

/** Lines that were put beside changed ones are in nobody's way. Changed ones side by side may belong together. */
function clash(one: Hunk, other: Hunk): boolean {
  const isInsertion = one.start === one.end || other.start === other.end;
  return isInsertion
    ? one.start < other.end && other.start < one.end
    : one.start <= other.end && other.start <= one.end;
}

/** Carries both changes of a text over. Undefined when the two get in each other's way. */
export function mergeTexts(common: Buffer, one: Buffer, other: Buffer): Buffer | undefined {
  const [text, ...changed] = [common, one, other].map(textOf) as [string, string, string];
  const [ours, theirs] = changed.map((each) => hunksOf(text, each));
  if (!ours || !theirs) return undefined;
  const isSame = (a: Hunk, b: Hunk) => a.start === b.start && a.end === b.end && a.lines.join("") === b.lines.join("");
  const others = theirs.filter((hunk) => !ours.some((own) => isSame(own, hunk)));
  if (others.some((hunk) => ours.some((own) => clash(own, hunk)))) return undefined;

  const lines = linesIn(text);
  const merged: string[] = [];
  let place = 0;
  for (const { start, end, lines: put } of [...ours, ...others].sort((a, b) => a.start - b.start || a.end - b.end)) {
    merged.push(...lines.slice(place, start), ...put);
    place = Math.max(place, end);
  }
  return Buffer.from([...merged, ...lines.slice(place)].join(""), "latin1");
}

/** Whether nothing would be missing if the second were gone. */
export function holdsAllOf(text: Buffer, other: Buffer): boolean {
  if (text.equals(other)) return true;
  if (!isText(text) || !isText(other)) return false;
  const lines = new Set(linesIn(textOf(text)).map((line) => line.trim()));
  return linesIn(textOf(other)).every((line) => lines.has(line.trim()));
}
