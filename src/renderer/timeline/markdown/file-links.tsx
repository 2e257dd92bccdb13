/*
 * Turns names of files in a Markdown tree into `samp` elements, and draws those as words that open
 * the file. The title carries the name exactly as written, since the visible words may be a more
 * legible form of it; `LinkedWords` reads path and line back from the title.
 */
import type { Root, RootContent } from "mdast";
import type { ComponentProps } from "react";
import { legiblePath } from "../../lib/display-path";
import { fileInCode, splitAtPaths } from "../files/file-names";
import { FileWords } from "../files/file-path-chip";
import { visitNodes } from "./visit-nodes";

const linkTo = (title: string, child: RootContent): RootContent =>
  ({ type: "emphasis", data: { hName: "samp", hProperties: { title } }, children: [child] }) as RootContent;

/** Agents name files as code and in plain words, and seldom write a link. */
export function fileLinks() {
  return (tree: Root) =>
    visitNodes(tree, (node) => {
      if (node.type === "link") return [node];
      if (node.type === "inlineCode")
        return fileInCode(node.value) && [linkTo(node.value, { ...node, value: legiblePath(node.value) })];
      if (node.type !== "text") return;
      const pieces = splitAtPaths(node.value);
      if (pieces.length === 1) return;
      // Odd places hold paths. Empty pieces, as before a path that opens the text, are dropped.
      return pieces.flatMap((value, place): RootContent[] => {
        const text = (value: string) => ({ type: "text" as const, value });
        return place % 2 === 1 ? [linkTo(value, text(legiblePath(value)))] : value ? [text(value)] : [];
      });
    });
}

export function LinkedWords({ title = "", children }: ComponentProps<"samp">) {
  return (
    <FileWords path={title} {...fileInCode(title)}>
      {children}
    </FileWords>
  );
}
