/*
 * Checks that formulas are typeset with the plugin and remain readable source without it.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import FormulaMarkdown from "./formula-markdown";
import { MarkdownRenderer } from "./markdown-renderer";

test.each([
  ["由 $a^2$ 与 \\(b\\) 得", 2],
  ["$\\ce{2H2 + O2 -> 2H2O}$", 1],
  ["\\begin{align}\na &= b \\\\\n- c &= d\n\\end{align}", 1],
  ["<b>注</b>\n下面 $a$ 是", 1],
  ["| 甲 | 乙 |\n|-|-|\n| $|x-y|$ | 2 |", 1],
  ["$5 和 $6", 0],
])("%j is set with %i formulas", (text, count) => {
  const html = renderToStaticMarkup(<FormulaMarkdown>{text}</FormulaMarkdown>);
  expect(html.split('class="katex-html"')).toHaveLength(count + 1);
  expect(html).not.toContain("katex-error");
  // Annotations hold the source, so they are removed first. A dollar may remain only before a
  // digit, as in a price.
  expect(html.replace(/<annotation.*?<\/annotation>/g, "").replace(/<[^>]*>/g, "")).not.toMatch(/\$(?!\d)/);
  const written = renderToStaticMarkup(<MarkdownRenderer>{text}</MarkdownRenderer>).replace(/<[^>]*>/g, "");
  expect(written).not.toContain("$$ ");
  // Two dollars for each formula, four for the `align` block, and two for the prices, where the
  // count is 0.
  expect(written.match(/\$/g) ?? []).toHaveLength(text.includes("begin") ? 4 : 2 * Math.max(1, count));
});
