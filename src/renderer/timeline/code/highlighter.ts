import type { GrammarState, HighlighterCore, ThemedToken } from "shiki/core";
import { grammars } from "./languages";

export type { GrammarState, HighlighterCore, ThemedToken };

let creation: Promise<HighlighterCore> | undefined;
const loaded = new Map<string, HighlighterCore>();
const loading = new Map<string, Promise<void>>();

/** Without WebAssembly, which the pages may not run. */
async function createHighlighter(): Promise<HighlighterCore> {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }] = await Promise.all([
    import("shiki/core"),
    import("shiki/engine/javascript"),
  ]);
  return createHighlighterCore({
    themes: [import("shiki/themes/github-light.mjs"), import("shiki/themes/github-dark.mjs")],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
}

/** The highlighter, if it already knows this grammar. */
export function highlighterFor(grammar: string): HighlighterCore | undefined {
  return loaded.get(grammar);
}

/** Loads what the grammar needs, once. Code whose grammar cannot be loaded stays plain. */
export function loadGrammar(grammar: string): Promise<void> {
  let work = loading.get(grammar);
  if (!work) {
    work = (async () => {
      const highlighter = await (creation ??= createHighlighter());
      await highlighter.loadLanguage(grammars[grammar]!());
      loaded.set(grammar, highlighter);
    })().catch((error: unknown) => console.error(`[Highlighter] ${grammar} 加载失败:`, error));
    loading.set(grammar, work);
  }
  return work;
}
