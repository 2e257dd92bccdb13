import type { ChangeSpec } from "@codemirror/state";
import { diffLines } from "diff";

/** Texts that differ more than this in lines are one change: finding all of them would hold up the window. */
const MOST_EDITS = 2_000;
const TIME_LIMIT_MS = 40;

/** What leads from one text to the other, in small parts: a reader between two changes keeps their place. */
export function changesBetween(before: string, after: string): ChangeSpec[] {
  if (before === after) return [];
  const parts = diffLines(before, after, { maxEditLength: MOST_EDITS, timeout: TIME_LIMIT_MS });
  if (!parts) return [wholeChange(before, after)];
  let position = 0;
  const changes: { from: number; to: number; insert: string }[] = [];
  for (const { value, added, removed } of parts) {
    if (added) changes.push({ from: position, to: position, insert: value });
    else {
      if (removed) changes.push({ from: position, to: position + value.length, insert: "" });
      position += value.length;
    }
  }
  return changes;
}

/** From the first difference to the last. */
function wholeChange(before: string, after: string): ChangeSpec {
  const shortest = Math.min(before.length, after.length);
  let start = 0;
  while (start < shortest && before[start] === after[start]) start++;
  let end = 0;
  while (end < shortest - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) };
}
