import { formulasIn, writtenFormula } from "../formulas";

/** In the order in which they count: nothing inside code or behind a backslash is a mark. */
const marks = new RegExp(
  [
    /^(?<fence>`{3,}|~{3,})[^\n`]*\n(?<block>[^]*?)\n\k<fence>$/,
    /(?<ticks>`{1,3})(?<code>[^\n]{1,2000}?)\k<ticks>/,
    /\\(?<escaped>[!-/:-@[-`{-~\n])/,
    /!?\[(?<label>[^\]\n]{0,500})\]\((?<address>[^)\s]{1,2000})\)/,
    /(?<stress>\*{1,3}|~~)(?<stressed>[^\s*](?:[^\n]{0,2000}?[^\s*\\])?)\k<stress>/,
    /^(?:#{1,6} |> ?)/,
    /(?<lineEnd><[bB][rR] ?\/?>)/,
    /<!--[^]{0,5000}?-->/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "gm",
);

/** The words without the marks of Markdown. Lists keep their dashes and numbers, as people write them anyway. */
export function plainTextOf(markdown: string): string {
  let text = "";
  let position = 0;
  for (const formula of formulasIn(markdown)) {
    text += withoutMarks(markdown.slice(position, formula.start)) + writtenFormula(formula);
    position = formula.end;
  }
  return text + withoutMarks(markdown.slice(position));
}

function withoutMarks(markdown: string): string {
  return markdown.replace(marks, (...found) => {
    const { block, code, escaped, label, address, stressed, lineEnd } = found.at(-1) as Partial<Record<string, string>>;
    if (address) return label && label !== address ? `${plainTextOf(label)} (${address})` : address;
    if (lineEnd) return "\n";
    return stressed ? plainTextOf(stressed) : (block ?? code ?? escaped ?? "");
  });
}
