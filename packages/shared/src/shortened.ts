/** The beginning of the text. A sign of two units, such as an emoji, is never cut in half. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}

/** The same with a sign behind it, where more follows. */
export const shortened = (text: string, length: number, more = "…"): string =>
  text.length > length ? cutText(text, length) + more : text;
