/** As many letters as the typesetter sets while a reader waits. */
export const mostLetters = 20_000;
/** The library's own macros count too. */
const mostExpansions = 1_000;
const definition = /\\(?:g?def|(?:re|provide)?(?:new)?command)(?![a-zA-Z])\*?\s*\{?(?:\\[a-zA-Z]+|\\?[^{])\}?[^{]*\{/g;

/**
 * How many macros the typesetter may replace in this text. One that a text defines can stand for a thousand letters, and
 * a line of them would hold up the window for minutes.
 */
export function allowedExpansions(text: string): number {
  // Macros of these two are replaced when they are defined, and can double with each line.
  if (/\\[ex]def(?![a-zA-Z])/.test(text)) return 0;
  const lengths = [...text.matchAll(definition)].map((found) => {
    const body = readBraces(text, found.index + found[0].length);
    // An argument can be as long as all the rest.
    return body.includes("#") ? text.length : body.length;
  });
  return Math.min(mostExpansions, Math.floor(mostLetters / Math.max(1, ...lengths)));
}

function readBraces(text: string, start: number): string {
  let depth = 1;
  let end = start;
  for (; end < text.length; end++) {
    if (text[end] === "\\") end++;
    else if (text[end] === "{") depth++;
    else if (text[end] === "}" && --depth === 0) break;
  }
  return text.slice(start, end);
}
