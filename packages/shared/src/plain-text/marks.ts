import { formulasIn, writtenFormula } from "../formulas";

/** In the order in which they count: nothing inside code or behind a backslash is a mark. */
const everywhere = [
  /^(?<fence>`{3,}|~{3,})[^\n`]*\n(?<block>[^]*?)\n\k<fence>$/,
  /(?<ticks>`{1,3})(?<code>[^\n]{1,2000}?)\k<ticks>/,
  /\\(?<escaped>[!-/:-@[-`{-~\n])/,
  // An address may hold brackets, and the name of a file blanks.
  /!?\[(?<label>[^\]\n]{0,500})\]\(<?(?<address>(?:[^()\s]|\([^()\s]*\)){1,2000}?|[^()<>"'\n]{1,500}\.[a-zA-Z\d]{1,8})>?\)/,
  /(?<stress>\*{1,3}|~~)(?<stressed>[^\s*](?:[^\n]{0,2000}?[^\s*\\])?)\k<stress>/,
  /(?<lineEnd><[bB][rR] ?\/?>)/,
  /<!--[^]{0,5000}?-->/,
];

type FoundMark = Partial<Record<string, string>>;

/** A text in which `write` has taken the place of each mark. It gets the parts of the mark, and the sign before it. */
export function markReader(
  others: readonly RegExp[],
  write: (mark: FoundMark, whole: string, before: string) => string,
) {
  const marks = new RegExp([...everywhere, ...others].map(({ source }) => source).join("|"), "gm");
  const withoutMarks = (markdown: string) =>
    markdown.replace(marks, (...found) => {
      const [place, text, parts] = found.slice(-3) as [number, string, FoundMark];
      return write(parts, found[0] as string, text[place - 1] ?? "");
    });
  return (markdown: string): string => {
    let text = "";
    let position = 0;
    for (const formula of formulasIn(markdown)) {
      text += withoutMarks(markdown.slice(position, formula.start)) + writtenFormula(formula);
      position = formula.end;
    }
    return text + withoutMarks(markdown.slice(position));
  };
}
