/*
 * Builds the view for verbatim blocks and marks: the source, which the editor fills and changes,
 * and beside it a place where React draws the meaning. Both kinds share createView and differ in
 * their tags, block elements for one and inline elements for the other.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import type { FileAccess } from "@riziro/shared/messages";
import type { MarkViewConstructor } from "@tiptap/pm/view";
import type { VerbatimKind } from "../document/schema";
import type { EditorViews } from "../editor-views";
import { DrawnSource } from "./drawn-source";

type Access = () => FileAccess | undefined;

/** What is written as it stands in the file. A reader sees what it means instead. */
export function verbatimBlockView(views: EditorViews, access: Access): NodeViewRenderer {
  return ({ node }) => createView(views, access, "pre", node.attrs.kind as VerbatimKind);
}

export function verbatimView(views: EditorViews, access: Access): MarkViewConstructor {
  return (mark) => createView(views, access, "code", mark.attrs.kind as VerbatimKind);
}

function createView(views: EditorViews, access: Access, tag: "pre" | "code", kind: VerbatimKind) {
  const dom = document.createElement(tag === "pre" ? "div" : "span");
  const contentDOM = dom.appendChild(document.createElement(tag));
  const drawn = dom.appendChild(document.createElement(tag === "pre" ? "div" : "span"));
  contentDOM.dataset.verbatim = kind;
  drawn.contentEditable = "false";
  drawn.dataset.drawn = kind;
  // The element is handed over and not its text, so that DrawnSource reads what stands there when
  // it draws.
  views.show(drawn, <DrawnSource kind={kind} isInline={tag === "code"} source={contentDOM} access={access()} />);
  return {
    dom,
    contentDOM,
    // Only changes in the source are edits; those in the drawn part come from React.
    ignoreMutation: ({ target }: { target: Node }) => !contentDOM.contains(target),
    destroy: () => views.remove(drawn),
  };
}
