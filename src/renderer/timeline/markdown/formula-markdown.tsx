import "katex/dist/katex.min.css";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import { displayedFormulas } from "./formula-nodes";
import { MarkdownRenderer, type MarkdownRendererProps } from "./markdown-renderer";

const plugins: Pick<MarkdownRendererProps, "markdownPlugins" | "elementPlugins"> = {
  markdownPlugins: [[remarkMath, { singleDollarTextMath: false }], displayedFormulas],
  elementPlugins: [[rehypeKatex, { strict: "ignore", maxSize: 40, errorColor: "var(--color-muted-foreground)" }]],
};

/** Markdown with formulas. It stands apart, for the typesetter is loaded only when there is something to set. */
export default function FormulaMarkdown(props: MarkdownRendererProps) {
  return <MarkdownRenderer {...props} {...plugins} />;
}
