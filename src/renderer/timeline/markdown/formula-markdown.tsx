import "katex/dist/katex.min.css";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import { formulaNodes } from "./formula-nodes";
import { MarkdownRenderer } from "./markdown-renderer";

const markdownPlugins = [remarkMath, formulaNodes];
const elementPlugins = [[rehypeKatex, { strict: "ignore" }]] as [typeof rehypeKatex, object][];

/** Markdown with formulas. It stands apart, for the typesetter is loaded only when there is something to set. */
export default function FormulaMarkdown({ children }: { children: string }) {
  return (
    <MarkdownRenderer markdownPlugins={markdownPlugins} elementPlugins={elementPlugins}>
      {children}
    </MarkdownRenderer>
  );
}
