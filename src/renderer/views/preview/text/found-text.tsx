/*
 * Cuts a text into plain and marked parts, which needs the places in order and without overlap.
 */
import type { PlaceInCell } from "./table-text";

/** A text with what was found in it marked. */
export function FoundText({ text, places }: { text: string; places: readonly PlaceInCell[] }) {
  if (places.length === 0) return text;
  // "abcabc" with places 1–2 and 4–5 gives "a", marked "b", "ca", marked "b" and "c". After the
  // last place the end is undefined, so the slice runs to the end.
  return (
    <>
      {text.slice(0, places[0]!.from)}
      {places.map(({ from, to, isActive }, index) => [
        <mark key={from} className={`text-inherit found-match ${isActive ? "found-match-active" : ""}`}>
          {text.slice(from, to)}
        </mark>,
        text.slice(to, places[index + 1]?.from),
      ])}
    </>
  );
}
