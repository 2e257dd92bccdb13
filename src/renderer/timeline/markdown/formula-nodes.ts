import type { Root } from "mdast";
import { visitNodes } from "./visit-nodes";

/** Gives a line of its own to each formula that `markFormulas` has put between three dollars. */
export function displayedFormulas() {
  return (tree: Root, file: { toString(): string }) => {
    const text = file.toString();
    visitNodes(tree, (node) => {
      if (node.type !== "inlineMath" || !text.startsWith("$$$", node.position?.start.offset)) return;
      node.data = { ...node.data, hProperties: { className: ["language-math", "math-display"] } };
    });
  };
}
