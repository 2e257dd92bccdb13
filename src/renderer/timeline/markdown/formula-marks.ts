/** What comes first wins: a dollar in code or in an address is no beginning of a formula. */
const pieces = new RegExp(
  [
    /(?<fence>`{3,}|~{3,})[^]*?(?:\k<fence>|$)/,
    /(?<ticks>`{1,2})[^\n]*?\k<ticks>/,
    /https?:\/\/[!-~]+/,
    /\\\[(?<bracketed>[^]+?)\\\]/,
    /\\\((?<parenthesized>[^]+?)\\\)/,
    /\\[^]/,
    /\$\$(?<doubled>[^]+?)\$\$/,
    /(?<!\d)\$(?<single>(?:\\.|[^$\\\n`])+)\$(?![\dA-Za-z])/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "g",
);

/**
 * Writes the formulas of a text in the one way that the parser is set to read: two dollars around one in a sentence,
 * three around one that gets a line of its own. A single dollar then means nothing to it, so prices stay prices, also
 * those in neighbouring cells.
 */
export function markFormulas(source: string, isTable = false): { source: string; hasFormula: boolean } {
  if (!/\$|\\[([]/.test(source)) return { source, hasFormula: false };
  let marked = "";
  let position = 0;
  pieces.lastIndex = 0;
  for (let found = pieces.exec(source); found; found = pieces.exec(source)) {
    const { bracketed, doubled, parenthesized, single } = found.groups!;
    if (single !== undefined && (!isFormula(single) || (isTable && /(?<!\\)\|/.test(single)))) {
      // Its second dollar may begin a real one.
      pieces.lastIndex = found.index + 1;
      continue;
    }
    const displayed = bracketed ?? doubled;
    const tex = displayed ?? parenthesized ?? single;
    if (tex === undefined) continue;
    const dollars = displayed === undefined ? "$$" : "$$$";
    const isQuoted = /^ *>/.test(source.slice(source.lastIndexOf("\n", found.index) + 1, found.index));
    marked += `${source.slice(position, found.index)}${dollars} ${inOneLine(tex, isQuoted)} ${dollars}`;
    position = pieces.lastIndex;
  }
  return { source: marked + source.slice(position), hasFormula: position > 0 };
}

function isFormula(between: string): boolean {
  const blankEnds = Number(/^\s/.test(between)) + Number(/\s$/.test(between));
  const hasWords = /[\p{Script=Han}，。、；]/u.test(between) && !between.includes("\\");
  if (blankEnds === 0) return !(hasWords && /^\d/.test(between));
  return blankEnds === 2 && !hasWords && /[\\^_=]|^ [A-Za-z] $/.test(between);
}

/** A line of a formula that begins with "-" or "=" would be a list or a heading to the parser. */
function inOneLine(tex: string, isQuoted: boolean): string {
  return tex
    .split("\n")
    .map((line, index) => (isQuoted && index > 0 ? line.replace(/^[ >]+/, "") : line))
    .map((line, index, { length }) => (index < length - 1 ? line.replace(/(?<!\\)%.*/, "") : line).trim())
    .join(" ")
    .trim();
}
