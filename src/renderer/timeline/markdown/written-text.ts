import { formulasIn } from "@riziro/shared/formulas";
import type { Definition, PhrasingContent, Root, RootContent } from "mdast";
import { formulaNode } from "../../lib/markdown/sentence-pieces";
import { visitNodes } from "./visit-nodes";

const holdsBlocks: ReadonlySet<string> = new Set(["root", "blockquote", "listItem"]);

export interface WrittenTextOptions {
  /** Comments, and lines to which no link refers, are shown where the text is no file's. */
  isFile?: boolean;
  /** So many lines are the text's own. Lines further on only say where its links lead. */
  ownLines?: number;
}

/**
 * Shows text as it was written: a line ends where its writer ended it, and HTML is words like any other, except for its
 * end of a line.
 */
export function writtenText({ isFile = false, ownLines = 0 }: WrittenTextOptions = {}) {
  return (tree: Root) =>
    visitNodes(tree, (node, parent) => {
      if (node.type === "text") return piecesOf(node.value);
      if (node.type === "definition" && !isFile && node.position!.start.line <= ownLines) return [sourceLine(node)];
      if (node.type !== "html") return;
      const shown = isFile ? node.value.replace(/<!--(?:[^]*?-->|[^]*$)/g, "") : node.value;
      const written = shown.replace(/<br\s*\/?>/gi, "\n");
      if (!written) return [];
      const pieces = withFormulas(written);
      return holdsBlocks.has(parent.type) ? [{ type: "paragraph", children: pieces } as RootContent] : pieces;
    });
}

/** "[日志]: https://…", to which no link refers, is one of a list of sources. */
function sourceLine({ label, identifier, url, title }: Definition): RootContent {
  const link: PhrasingContent = { type: "link", url, title: null, children: [{ type: "text", value: url }] };
  const name: PhrasingContent = { type: "text", value: `[${label ?? identifier}]: ` };
  return {
    type: "paragraph",
    children: [name, link, ...(title ? [{ type: "text" as const, value: ` ${title}` }] : [])],
  };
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
