import { structuredPatch, type StructuredPatchHunk } from "diff";

/** Comparing two texts that have little in common takes long, and the host would wait for it. */
const MOST_CHANGED_LINES = 1_000;
export const LONGEST_COMPARED_BYTES = 1024 * 1024;

/** With line numbers and the lines around them, as the timeline shows them. None where to find them would take long. */
export function changesBetween(before: string, after: string): StructuredPatchHunk[] {
  if (before.length > LONGEST_COMPARED_BYTES) return [];
  const options = { context: 3, stripTrailingCr: true, maxEditLength: MOST_CHANGED_LINES, timeout: 30 };
  return structuredPatch("", "", before, after, "", "", options)?.hunks ?? [];
}
