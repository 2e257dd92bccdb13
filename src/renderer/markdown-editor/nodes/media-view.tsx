/*
 * Keeps one figure in the editor for a picture or film and has React draw MediaFigure into it from
 * the node's attributes, at first and at each update.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import type { FileAccess } from "@riziro/shared/messages";
import type { Node } from "@tiptap/pm/model";
import type { EditorViews } from "../editor-views";
import { MediaFigure } from "./media-figure";

/** A picture or film. Only the document changes it. */
export const mediaView =
  (views: EditorViews, access: () => FileAccess | undefined): NodeViewRenderer =>
  ({ node }) => {
    const dom = document.createElement("figure");
    dom.contentEditable = "false";
    dom.className = "riziro-editor-media";
    const show = ({ type, attrs }: Node) =>
      views.show(
        dom,
        <MediaFigure isFilm={type.name === "markdownVideo"} access={access()} {...(attrs as MediaTexts)} />,
      );
    show(node);
    return {
      dom,
      update(next) {
        // A film in place of a picture gets a new view.
        if (next.type !== node.type) return false;
        show(next);
        return true;
      },
      // Without this the editor would take React's drawing for edits and read the figure again.
      ignoreMutation: () => true,
      destroy: () => views.remove(dom),
    };
  };

interface MediaTexts {
  src: string;
  title: string;
}
