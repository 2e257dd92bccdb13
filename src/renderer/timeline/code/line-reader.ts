import type { GrammarState, HighlighterCore, ThemedToken } from "./highlighter";

export type Line = readonly ThemedToken[];

export interface ReadCode {
  /** Lines in groups. A group that is full never changes, so it is drawn once. */
  groups: readonly (readonly Line[])[];
  /** What has not been read yet. */
  rest: string;
}

const groupSize = 40;
/** So many lines are read at once; a long text takes several turns and stalls no frame. */
const linesPerTurn = 240;

/** Colours code that grows: each call reads only the lines that have come since the last one. */
export function createLineReader(highlighter: HighlighterCore, grammar: string, theme: string) {
  let groups: Line[][] = [];
  let readText = "";
  let state: GrammarState | undefined;

  const tokenize = (text: string) =>
    highlighter.codeToTokensBase(text, { lang: grammar, theme, ...(state && { grammarState: state }) });

  function add(lines: readonly Line[]) {
    for (const line of lines) {
      const last = groups.at(-1);
      if (last && last.length < groupSize) groups[groups.length - 1] = [...last, line];
      else groups.push([line]);
    }
  }

  return function read(code: string): ReadCode {
    if (!code.startsWith(readText)) {
      groups = [];
      readText = "";
      state = undefined;
    }
    const lines = code.slice(readText.length).split("\n");
    const complete = lines.slice(0, Math.min(lines.length - 1, linesPerTurn));
    if (complete.length > 0) {
      const text = complete.join("\n");
      const tokens = tokenize(text);
      state = highlighter.getLastGrammarState(tokens);
      add(tokens);
      readText += `${text}\n`;
    }
    if (complete.length < lines.length - 1) return { groups: [...groups], rest: code.slice(readText.length) };
    return { groups: [...groups, [tokenize(lines.at(-1)!)[0] ?? []]], rest: "" };
  };
}
