/** What in a text is a formula. Replies, notes, previews and copies ask here, so that they agree. */
export interface Formula {
  start: number;
  end: number;
  /** What it says, in one line and without its signs. */
  tex: string;
  /** The formula gets a line of its own. */
  isDisplayed: boolean;
}

/** What comes first wins: a dollar in code or in an address is no beginning of a formula. */
const pieces = new RegExp(
  [
    /(?<fence>`{3,}|~{3,})[^]*?(?:\k<fence>|$)/,
    /(?<ticks>`{1,2})[^\n]*?\k<ticks>/,
    /https?:\/\/[!-~]+/,
    /\\\[(?<bracketed>[^]+?)\\\]/,
    /\\\((?<parenthesized>[^]+?)\\\)/,
    /(?<environment>\\begin\{(?<name>(?:align|alignat|equation|gather)\*?)\}[^]+?\\end\{\k<name>\})/,
    /\\[^]/,
    /\$\$(?<doubled>[^]+?)\$\$/,
    /(?<!\d)\$(?<single>(?:\\.|[^$\\\n`])+)\$(?![\dA-Za-z])/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "g",
);

export function formulasIn(text: string): Formula[] {
  const formulas: Formula[] = [];
  if (!/\$|\\[([b]/.test(text)) return formulas;
  pieces.lastIndex = 0;
  for (let found = pieces.exec(text); found; found = pieces.exec(text)) {
    const { bracketed, doubled, environment, parenthesized, single } = found.groups!;
    const start = found.index;
    if (single !== undefined && !(isFormula(single) && mayHoldBars(single, text, start))) {
      // The second dollar of what is no formula may begin a real one.
      pieces.lastIndex = start + 1;
      continue;
    }
    const displayed = bracketed ?? doubled ?? environment;
    const written = displayed ?? parenthesized ?? single;
    if (written === undefined) continue;
    const isQuoted = /^ *>/.test(text.slice(text.lastIndexOf("\n", start) + 1, start));
    const tex = inOneLine(written, isQuoted);
    formulas.push({ start, end: pieces.lastIndex, tex, isDisplayed: displayed !== undefined });
  }
  return formulas;
}

/** As people write one in a sentence, and as other programs know it. */
export const writtenFormula = ({ tex, isDisplayed }: Pick<Formula, "tex" | "isDisplayed">): string =>
  isDisplayed ? `$$${tex}$$` : `$${tex}$`;

function isFormula(between: string): boolean {
  const blankEnds = Number(/^\s/.test(between)) + Number(/\s$/.test(between));
  const hasWords = /[\p{Script=Han}，。、；]/u.test(between) && !between.includes("\\");
  if (blankEnds === 0) return !(hasWords && /^\d/.test(between));
  return blankEnds === 2 && !hasWords && /[\\^_=]|^ [A-Za-z] $/.test(between);
}

/** A line of a formula that begins with "-" or "=" would be a list or a heading to a parser. */
function inOneLine(tex: string, isQuoted: boolean): string {
  return tex
    .split("\n")
    .map((line, index) => (isQuoted && index > 0 ? line.replace(/^[ >]+/, "") : line))
    .map((line, index, { length }) => (index < length - 1 ? line.replace(/(?<!\\)%.*/, "") : line).trim())
    .join(" ")
    .trim();
}

const bars = /(?<!\\)\|/g;
const countCells = (row: string) =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(bars).length;
const isRule = (line: string) => /^[\s>]*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/.test(line) && line.includes("|");
/** In letters: a longer table is drawn in groups, each with its head. */
const farthestRule = 50_000;

/**
 * To a parser each bar ends a cell, also one in a formula or in code. Those are meant as a part of it where their row has
 * more cells than its table; otherwise two prices may stand in neighbouring cells.
 */
export function mayHoldBars(piece: string, text: string, start: number): boolean {
  if (piece.search(bars) < 0) return true;
  const lineStart = text.lastIndexOf("\n", start) + 1;
  const [row = "", next = ""] = text.slice(lineStart, lineStart + farthestRule).split("\n", 2);
  const above = text
    .slice(Math.max(0, lineStart - farthestRule), lineStart)
    .split("\n")
    .slice(0, -1)
    .reverse();
  const end = above.findIndex((line) => !line.includes("|"));
  const rule = isRule(next) ? next : above.slice(0, end < 0 ? undefined : end).find(isRule);
  return rule === undefined || countCells(row) > countCells(rule);
}
