import type { Root, RootContent } from "mdast";
import { createContext, use, type ReactNode } from "react";
import { visitNodes } from "./visit-nodes";

/** Opens the note of that name. Only texts of a memory have it: elsewhere double brackets are what they are. */
export const WikilinkNavigationContext = createContext<((name: string) => void) | null>(null);

const links = /\[\[([^[\]|]+)(?:\|([^[\]]*))?\]\]/g;

/** [[name]] and [[name|label]] become links between notes. */
export function wikiLinks() {
  return (tree: Root) =>
    visitNodes(tree, (node) => {
      if (node.type !== "text") return;
      const pieces = node.value.split(links);
      if (pieces.length === 1) return;
      // After each stretch of text come the name and the label of the link behind it.
      return pieces.flatMap((value, place): RootContent[] => {
        if (place % 3 === 0) return value ? [{ type: "text", value }] : [];
        if (place % 3 === 2) return [];
        const name = value.trim();
        const text = pieces[place + 1]?.trim() || name;
        return [
          {
            type: "emphasis",
            data: { hName: "cite", hProperties: { title: name } },
            children: [{ type: "text", value: text }],
          },
        ];
      });
    });
}

export function WikiLink({ title = "", children }: { title?: string; children?: ReactNode }) {
  const open = use(WikilinkNavigationContext);
  return (
    <button
      type="button"
      title={`跳转到记忆：${title}`}
      onClick={() => open?.(title)}
      className="text-primary underline decoration-dotted underline-offset-4 hover:decoration-solid"
    >
      {children}
    </button>
  );
}
