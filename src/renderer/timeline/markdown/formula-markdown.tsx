import "katex/dist/katex.min.css";
import { allowedExpansions } from "@riziro/shared/visualization-pages";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import { displayedFormulas } from "./formula-nodes";
import { MarkdownRenderer, type MarkdownRendererProps } from "./markdown-renderer";

const markdownPlugins: MarkdownRendererProps["markdownPlugins"] = [
  [remarkMath, { singleDollarTextMath: false }],
  displayedFormulas,
];
const look = { strict: "ignore", maxSize: 40, errorColor: "var(--color-muted-foreground)" } as const;

/** Markdown with formulas. It stands apart, for the typesetter is loaded only when there is something to set. */
export default function FormulaMarkdown(props: MarkdownRendererProps) {
  const settings = { ...look, maxExpand: allowedExpansions(props.children) };
  return <MarkdownRenderer {...props} markdownPlugins={markdownPlugins} elementPlugins={[[rehypeKatex, settings]]} />;
}
