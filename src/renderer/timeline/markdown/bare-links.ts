import type { Root, RootContent } from "mdast";
import { visitNodes } from "./visit-nodes";

const fullWidthMarks = /([，。、；：！？（）【】「」『』《》“”‘’…]+)/;

/** The parser ends a bare address at a space, and Chinese has none: the rest of the sentence would be part of it. */
export function bareLinks() {
  return (tree: Root) =>
    visitNodes(tree, (node) => {
      if (node.type !== "link") return;
      const [only, ...more] = node.children;
      // One in brackets begins before its text, and is meant as it stands.
      const isBare = more.length === 0 && only?.position?.start.offset === node.position?.start.offset;
      if (!isBare || only?.type !== "text" || !fullWidthMarks.test(only.value)) return;
      const scheme = node.url.slice(0, node.url.length - only.value.length);
      return only.value.split(fullWidthMarks).map((value, index): RootContent => {
        const text = { type: "text" as const, value };
        if (index === 0) return { type: "link", url: scheme + value, children: [text] };
        return /^https?:\/\//i.test(value) ? { type: "link", url: value, children: [text] } : text;
      });
    });
}
