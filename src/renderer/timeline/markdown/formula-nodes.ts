import type { Root } from "mdast";
import { visitNodes } from "./visit-nodes";

interface FormulaNode {
  type: "inlineMath";
  value: string;
  position?: { start: { offset?: number }; end: { offset?: number } };
  data?: { hProperties?: Record<string, unknown> };
}

/**
 * Decides what the dollars of a sentence mean. Two of them make a formula on a line of its own. One beside a blank, or
 * before a digit, is money.
 */
export function formulaNodes() {
  return (tree: Root, file: { toString(): string }) => {
    const text = file.toString();
    visitNodes(tree, (node) => {
      if ((node as { type: string }).type !== "inlineMath") return;
      const formula = node as unknown as FormulaNode;
      const source = text.slice(formula.position?.start.offset ?? 0, formula.position?.end.offset ?? 0);
      if (source.startsWith("$$")) {
        formula.data = { ...formula.data, hProperties: { className: ["language-math", "math-display"] } };
      } else if (/^\$\s|\s\$$/.test(source) || /\d/.test(text[formula.position?.end.offset ?? 0] ?? "")) {
        return [{ type: "text", value: source }];
      }
    });
  };
}
