/** A last line that may still become a list, a rule, a heading's underline, a fence or a quotation. */
const bareMarks = /(?:^|\n)[ \t>#*+=`~_-]*(?:\d{1,3}[.)]? ?)?$/;
/** Rows that wait for the rule which makes them a table. */
const tableBeginning = /(?:^|\n) *\|[^\n]*(?:\n *\|[ |:-]*)?$/;
const finishedPieces =
  /(`{3,})[^]*?\1|(`{1,2})[^`\n]+\2|\\begin\{(align|alignat|equation|gather)\*?\}[^]+?\\end\{\3\*?\}|\$\$[^]+?\$\$|\\\[[^]+?\\\]|\\\([^]+?\\\)|\$[^\s$][^$\n]*\$/g;
const formulaBeginning = /\\begin\{(?:align|equation|gather)|\$\$|\\\[|\\\(|\$(?=[^\d\s][^\n]*[\\^_{][^\n]*$|\\|$)|\\$/;

/** The end of a text that is being written, without the marks that would show for a moment and then go. */
export function calmUnfinished(source: string): string {
  let text = source.replace(bareMarks, "");
  if (!/\n *\|[ |:-]+\n/.test(text)) text = text.replace(tableBeginning, "");
  return calmUnfinishedLine(text);
}

/** Closes what is open, and holds back formulas and addresses until they are whole. */
export function calmUnfinishedLine(source: string): string {
  const outside = source.replace(finishedPieces, (piece) => "x".repeat(piece.length));
  if (outside.includes("```")) return source;
  const lineStart = outside.lastIndexOf("\n") + 1;
  const tick = outside.indexOf("`", lineStart);
  const formula = outside.slice(0, tick < 0 ? undefined : tick).search(formulaBeginning);
  const end = formula >= 0 ? formula : tick >= 0 ? tick : source.length;
  const code = formula < 0 && tick >= 0 ? source.slice(tick).replaceAll("`", "") : "";

  let text = source.slice(0, end);
  if (code) text += `\`${code}\``;
  else text = text.replace(/!?\[([^[\]\n]*)\]\([^)\n]*$/, "$1");
  // The marks at the very end may open or close: the next letter tells.
  const kept = text.replace(/[*~\s]{1,20}$/, "");
  const line = outside.slice(lineStart, Math.min(end, kept.length)).replace(/\\./g, "");
  const open: string[] = [];
  for (const [mark] of line.matchAll(/\*\*|~~|(?<![\w*])\*(?=[^\s*\d])|(?<=[^\s*])\*(?![\w*])/g)) {
    if (open.at(-1) === mark) open.pop();
    else open.push(mark);
  }
  return kept + open.reverse().join("");
}

/** Without the first marks of the fence that is about to close it. */
export function calmUnfinishedCode(code: string): string {
  const lastLine = code.lastIndexOf("\n");
  return /^ *[`~]{0,2}$/.test(code.slice(lastLine + 1)) ? code.slice(0, Math.max(0, lastLine)) : code;
}
