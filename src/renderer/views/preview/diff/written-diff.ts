/*
 * Writes a comparison out as plain text, with unchanged lines taken from the new version and
 * filled in between the changes.
 */
import type { FileDiffMetadata } from "@pierre/diffs";

type Compared = Pick<FileDiffMetadata, "hunks" | "additionLines" | "deletionLines">;

/**
 * Takes off one line end at most, so an empty line stays as an empty text.
 */
export const lineText = (line: string): string => line.replace(/\r?\n$/, "");

/** The whole comparison as it is pasted elsewhere: a sign before each line says whether it has come or gone. */
export function writtenDiff({ hunks, additionLines, deletionLines }: Compared): string {
  const signed = (sign: string, lines: readonly string[]) => lines.map((line) => sign + lineText(line));
  const written: string[] = [];
  // The first line of the new text not yet written. After one line is replaced at index 3 it is 4,
  // so the next unchanged stretch begins there.
  let next = 0;
  for (const change of hunks.flatMap(({ hunkContent }) => hunkContent)) {
    // Unchanged parts of a hunk are passed over, as the slices below bring them along with the
    // folded lines.
    if (change.type !== "change") continue;
    const { additionLineIndex, additions, deletionLineIndex, deletions } = change;
    written.push(
      ...signed(" ", additionLines.slice(next, additionLineIndex)),
      ...signed("-", deletionLines.slice(deletionLineIndex, deletionLineIndex + deletions)),
      ...signed("+", additionLines.slice(additionLineIndex, additionLineIndex + additions)),
    );
    next = additionLineIndex + additions;
  }
  return [...written, ...signed(" ", additionLines.slice(next))].join("\n");
}
