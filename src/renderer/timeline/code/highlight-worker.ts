/** Colours code on a thread of its own: a grammar takes long to compile, and some lines take it long to read. */
import { createHighlighterCore, type GrammarState, type ThemedToken } from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import { grammars } from "./grammars";
import type { ColourAnswer, ColourQuestion, Run, WorkerMessage } from "./highlighter";

const creation = createHighlighterCore({
  themes: [import("shiki/themes/github-light.mjs"), import("shiki/themes/github-dark.mjs")],
  // Without WebAssembly, which the pages may not run.
  engine: createJavaScriptRegexEngine({ forgiving: true }),
});

/** For each block of code, what was open at the end of each of its groups of lines. */
const states = new Map<number, (GrammarState | undefined)[]>();
let work = Promise.resolve();

self.addEventListener("message", ({ data }: MessageEvent<WorkerMessage>) => {
  work = work.then(async () => {
    if ("forget" in data) return void states.delete(data.forget);
    const runs = await colour(data).catch((error: unknown) => {
      console.error(`[Highlighter] ${data.grammar} 着色失败:`, error);
      return null;
    });
    self.postMessage({ block: data.block, runs } satisfies ColourAnswer);
  });
});

async function colour({ block, group, text, grammar, theme }: ColourQuestion): Promise<Run[] | null> {
  if (!Object.hasOwn(grammars, grammar)) return null;
  const highlighter = await creation;
  if (!highlighter.getLoadedLanguages().includes(grammar)) await highlighter.loadLanguage(grammars[grammar]!());
  const ends = states.get(block) ?? [];
  states.set(block, ends);
  const lines = highlighter.codeToTokensBase(text, {
    lang: grammar,
    theme,
    grammarState: ends[group - 1],
    // Comments in the dark theme, keywords, variables and tags in the light one are too faint to be read.
    colorReplacements: {
      "github-dark": { "#6a737d": "#959da5" },
      "github-light": { "#d73a49": "#cb2f3f", "#e36209": "#ad4a00", "#22863a": "#1d7533" },
    },
    tokenizeMaxLineLength: 1_000,
    // The first line of a language pays for compiling its grammar.
    tokenizeTimeLimit: 5_000,
  });
  ends[group] = highlighter.getLastGrammarState(lines);
  return joinRuns(lines, highlighter.getTheme(theme).fg.toLowerCase());
}

/** Neighbours of one colour become one element: long code has ten thousands of tokens. */
function joinRuns(lines: readonly ThemedToken[][], ordinary: string): Run[] {
  const runs: Run[] = [];
  const add = (text: string, color?: string) => {
    const before = runs.at(-1);
    if (before && (before.color === color || text.trim() === "")) before.text += text;
    else runs.push({ text, color });
  };
  for (const [index, line] of lines.entries()) {
    if (index > 0) add("\n");
    for (const { content, color } of line) add(content, color?.toLowerCase() === ordinary ? undefined : color);
  }
  return runs;
}
