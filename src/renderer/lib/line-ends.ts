import { diffArrays } from "diff";

/** What editors work with. */
export const withPlainLineEnds = (text: string) => (text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text);

/** An editor knows only one kind of line end, and saving must not change lines that nobody touched. */
export function withLineEndsOf(stored: string, text: string): string {
  const plain = withPlainLineEnds(text);
  if (!stored.includes("\r")) return stored.includes("\n") ? plain : text;
  const ends = stored.match(/\r\n?|\n/g) ?? [];
  if (ends.every((end) => end === ends[0])) return plain.replaceAll("\n", ends[0]!);
  const lines = plain.split("\n");
  const parts = diffArrays(withPlainLineEnds(stored).split("\n"), lines, { maxEditLength: 1_000 });
  if (!parts) return plain;
  let [place, oldPlace, joined] = [0, 0, ""];
  for (const { added, removed, value } of parts) {
    if (removed) oldPlace += value.length;
    else {
      for (const line of value) {
        // A new line ends like the one above it.
        const end = ends[added ? Math.max(0, oldPlace - 1) : oldPlace++] ?? ends.at(-1)!;
        joined += ++place < lines.length ? line + end : line;
      }
    }
  }
  return joined;
}
