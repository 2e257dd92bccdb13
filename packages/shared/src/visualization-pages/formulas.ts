import { renderToString } from "katex";
import { allowedExpansions, mostLetters } from "./formula-limits";

const mayHoldFormula = (text: string) => /\\[([]/.test(text);
const tagOrComment = /<!--[^]*?-->|<(\/?)([a-z][^\s/>]*)(?:"[^"]*"|'[^']*'|[^'">])*>/gi;
/** What stands in them is no text of the page. */
const rawTexts = new Set(["script", "style", "textarea", "title", "template", "code", "pre"]);
const entities: Readonly<Record<string, string>> = { lt: "<", gt: ">", amp: "&", quot: '"', nbsp: " " };

/** As MathML, which browsers draw by themselves: the page needs neither a style sheet nor fonts for it. */
function drawn(written: string, displayMode: boolean): string {
  const formula = written.replace(/&(\w+);/g, (entity, name: string) => entities[name] ?? entity);
  const limits = { maxSize: 40, maxExpand: allowedExpansions(formula) };
  return renderToString(formula, { ...limits, displayMode, output: "mathml", throwOnError: false, strict: "ignore" });
}

const withFormulas = (text: string): string =>
  text.replace(/\\\(([^]+?)\\\)|\\\[([^]+?)\\\]/g, (whole: string, inline?: string, display?: string) =>
    whole.length > mostLetters ? whole : drawn(inline ?? display!, display !== undefined),
  );

/** Between \( and \) in the line, between \[ and \] by itself. */
export function renderVisualizationFormulas(html: string): string {
  if (!mayHoldFormula(html)) return html;
  let written = "";
  let end = 0;
  let rawText: string | undefined;
  const add = (text: string) => (written += rawText ? text : withFormulas(text));
  for (const { 0: tag, 1: closing, 2: name, index } of html.matchAll(tagOrComment)) {
    add(html.slice(end, index));
    written += tag;
    end = index + tag.length;
    const element = name?.toLowerCase();
    if (closing && element === rawText) rawText = undefined;
    else if (!closing && element && rawTexts.has(element)) rawText ??= element;
  }
  add(html.slice(end));
  return written;
}
