/*
 * Shows a block of code as a figure: a head drawn by React above the text, which the editor itself
 * keeps in contentDOM. The head is drawn at once, and after a change of the node only when 120 ms
 * pass without another. What the head reports, colours or a language, goes back into the editor at
 * the place where the block stands by then.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { CodeHead } from "./code-head";
import type { EditorViews } from "../editor-views";
import { showColours } from "./code-colours";

/** Colours wait until typing pauses. */
const pauseMs = 120;

export const codeBlockView =
  (views: EditorViews): NodeViewRenderer =>
  ({ node: first, view, getPos }) => {
    const dom = document.createElement("figure");
    const head = dom.appendChild(document.createElement("div"));
    head.contentEditable = "false";
    const contentDOM = dom.appendChild(document.createElement("pre")).appendChild(document.createElement("code"));
    dom.className = "riziro-editor-code";
    let node: Node = first;
    let pause: number | undefined;

    function show(): void {
      pause = undefined;
      const info = (node.attrs.language as string | null) ?? "";
      views.show(
        head,
        <CodeHead
          info={info}
          code={node.textContent}
          onColours={(groups) => {
            // Asked for only now: the colours come later than the drawing, and the block may have
            // moved or gone.
            const position = getPos();
            if (position !== undefined && !view.isDestroyed) showColours(view, position, groups);
          }}
          onInfo={(language) => {
            const position = getPos();
            if (position === undefined) return;
            view.dispatch(view.state.tr.setNodeAttribute(position, "language", language || null));
            view.focus();
          }}
        />,
      );
    }
    show();
    return {
      dom,
      contentDOM,
      update(next) {
        if (next.type !== node.type) return false;
        // An update can bring new decorations for an equal node, as when colours arrive. That must
        // not start another pause.
        const hasChanged = !next.eq(node);
        node = next;
        if (hasChanged) {
          clearTimeout(pause);
          pause = window.setTimeout(show, pauseMs);
        }
        return true;
      },
      // What React changes in the head is no edit of the document.
      ignoreMutation: (change) => !contentDOM.contains(change.target),
      stopEvent: ({ target }) => head.contains(target as Element),
      destroy() {
        clearTimeout(pause);
        views.remove(head);
      },
    };
  };
