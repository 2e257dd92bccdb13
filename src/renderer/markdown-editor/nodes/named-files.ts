/*
 * Marks paths in the text with decorations while the editor is read only, so the document itself
 * stays unchanged. The plugin remembers its view, because whether one may write is known to the
 * view and not to the state.
 */
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { legiblePath } from "../../lib/display-path";
import { splitAtPaths } from "../../timeline/files/file-names";

/** Who reads can open the files that a text names. They are no links of the document's own. */
export function namedFiles(): Plugin {
  let shown: EditorView | undefined;
  return new Plugin({
    view(view) {
      shown = view;
      return {};
    },
    props: {
      decorations: ({ doc }) => (!shown || shown.editable ? null : DecorationSet.create(doc, pathsIn(doc))),
    },
  });
}

function pathsIn(doc: Node): Decoration[] {
  const found: Decoration[] = [];
  doc.descendants((node, start, parent) => {
    if (!node.isText || parent?.type.spec.code || node.marks.some(({ type }) => /link|verbatim/.test(type.name)))
      return;
    let at = start;
    for (const [place, piece] of splitAtPaths(node.text!).entries()) {
      const end = at + piece.length;
      // Odd pieces are the paths. In "看 src/a.ts 吧", begun at position 1, the path runs from 3 to
      // 11.
      if (place % 2 === 1) found.push(Decoration.inline(at, end, { "data-file": piece, title: legiblePath(piece) }));
      at = end;
    }
  });
  return found;
}
