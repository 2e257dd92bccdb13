/** The text in pieces; every second one is a place where the words stand. */
export function splitAtMatches(text: string, query: string): string[] {
  const lowerText = text.toLowerCase();
  const wanted = query.toLowerCase();
  // Some letters change their length in lower case; then the places would not fit.
  if (!wanted || lowerText.length !== text.length) return [text];
  const pieces: string[] = [];
  let from = 0;
  for (;;) {
    const at = lowerText.indexOf(wanted, from);
    if (at < 0) return [...pieces, text.slice(from)];
    pieces.push(text.slice(from, at), text.slice(at, at + wanted.length));
    from = at + wanted.length;
  }
}
