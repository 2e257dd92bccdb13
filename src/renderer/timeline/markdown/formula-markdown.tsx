import "katex/dist/katex.min.css";
import "katex/contrib/mhchem";
import { allowedExpansions } from "@riziro/shared/visualization-pages";
import type { Element, Root } from "hast";
import rehypeKatex from "rehype-katex";
import { MarkdownRenderer, type MarkdownRendererProps } from "./markdown-renderer";

/**
 * Who listens hears a formula as it was written. Whoever has a reader of formulas hears that one, and it looks for the
 * formula's parts right below `math`.
 */
function nameFormulas(parent: Root | Element): void {
  for (const child of parent.children) {
    if (child.type !== "element") continue;
    if (child.tagName === "math") child.properties.ariaLabel = sourceOf(child);
    if (child.tagName === "semantics") child.properties.role = "none";
    else nameFormulas(child);
  }
}

function sourceOf(part: Element): string | undefined {
  const elements = part.children.filter((child) => child.type === "element");
  const source = elements.find(({ tagName }) => tagName === "annotation")?.children[0];
  return source?.type === "text" ? source.value : elements.map(sourceOf).find(Boolean);
}

const look = { strict: "ignore", maxSize: 40, errorColor: "var(--color-muted-foreground)" } as const;

/** Markdown with formulas. It stands apart, for the typesetter is loaded only when there is something to set. */
export default function FormulaMarkdown(props: MarkdownRendererProps) {
  const settings = { ...look, maxExpand: allowedExpansions(props.children) };
  return <MarkdownRenderer {...props} elementPlugins={[[rehypeKatex, settings], () => nameFormulas]} />;
}
