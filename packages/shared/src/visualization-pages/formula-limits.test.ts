/*
 * Renders formulas with KaTeX under the limit from allowedExpansions, to see that ordinary macros
 * pass and costly ones are refused.
 */
import katex from "katex";
import { expect, test } from "vitest";
import { allowedExpansions } from "./formula-limits";

const sizeOf = (text: string) => {
  try {
    const options = { maxExpand: allowedExpansions(text), strict: "ignore" } as const;
    return katex.renderToString(text, options).length;
  } catch {
    // KaTeX throws when the limit is passed; a size of zero stands for that.
    return 0;
  }
};

const x = (count: number) => "x".repeat(count);

// The long macro has 1000 letters, so 20,000 / 1000 allows 20 replacements, and its 100 uses fail.
test.each([
  ["a name", String.raw`\newcommand{\field}{\mathbb{F}} f: \field \to \field`, true],
  ["a macro with an argument", String.raw`\def\size#1{\lVert #1 \rVert} \size{x} \le \size{y}`, true],
  ["the typesetter's own macros", String.raw`a \implies b \quad \dots`, true],
  ["a long macro, often", `\\def\\a{${x(1000)}}${"\\a ".repeat(100)}`, false],
  ["a letter that is a macro", `\\def x{${"1".repeat(1000)}}${x(100)}`, false],
  ["arguments that double", `\\def\\a#1{#1#1#1#1}\\a{\\a{\\a{\\a{\\a{${x(900)}}}}}}`, false],
  ["definitions that double", `\\def\\a{xx}${"\\xdef\\a{\\a\\a}".repeat(18)}\\a`, false],
])("%s", (_, text, isSet) => expect(sizeOf(text) > 0).toBe(isSet));
