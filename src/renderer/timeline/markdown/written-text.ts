import { formulasIn } from "@riziro/shared/formulas";
import type { Root, RootContent } from "mdast";
import { formulaNode } from "../../lib/markdown/sentence-pieces";
import { visitNodes } from "./visit-nodes";

const holdsBlocks: ReadonlySet<string> = new Set(["root", "blockquote", "listItem"]);

/**
 * Shows text as it was written: a line ends where its writer ended it, and HTML is words like any other. Only two of its
 * signs are meant in Markdown, too: the end of a line, and comments.
 */
export function writtenText() {
  return (tree: Root) =>
    visitNodes(tree, (node, parent) => {
      if (node.type === "text") return piecesOf(node.value);
      if (node.type !== "html") return;
      const written = node.value.replace(/<!--(?:[^]*?-->|[^]*$)/g, "").replace(/<br\s*\/?>/gi, "\n");
      if (!written) return [];
      const pieces = withFormulas(written);
      return holdsBlocks.has(parent.type) ? [{ type: "paragraph", children: pieces } as RootContent] : pieces;
    });
}

/** To the parser, the lines below one with HTML are a part of it. */
function withFormulas(text: string): RootContent[] {
  let last = 0;
  const found = formulasIn(text).flatMap((formula): RootContent[] => {
    const before = text.slice(last, formula.start);
    last = formula.end;
    return [...piecesOf(before), formulaNode(formula)];
  });
  return [...found, ...piecesOf(text.slice(last))];
}

function piecesOf(text: string): RootContent[] {
  return text.split(/(\n|\[\^[^\]\s]{1,40}\])/).flatMap((value, index): RootContent[] => {
    if (index % 2 === 0) return value ? [{ type: "text", value }] : [];
    if (value === "\n") return [{ type: "break" }];
    return [{ type: "emphasis", data: { hName: "sup" }, children: [{ type: "text", value: `[${value.slice(2)}` }] }];
  });
}
