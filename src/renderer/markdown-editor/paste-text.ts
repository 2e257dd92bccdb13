import { closeHistory } from "@tiptap/pm/history";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";

/** Puts text in place of the selection, as it stands: signs in it are no formatting, and a blank line parts paragraphs. */
export function pasteText(view: EditorView, pasted: string): void {
  const { schema, selection, tr } = view.state;
  const text = pasted.replace(/\r\n?/g, "\n");
  if (selection.$from.parent.type.spec.code) tr.insertText(text);
  else {
    const marks = selection.$from.marks();
    const paragraphs = text.split(/\n{2,}/).map((paragraph) => {
      const lines = paragraph
        .split("\n")
        .flatMap((line): Node[] => [schema.node("hardBreak"), ...(line ? [schema.text(line, marks)] : [])]);
      return schema.node("paragraph", null, lines.slice(1));
    });
    tr.replaceSelection(new Slice(Fragment.from(paragraphs), 1, 1));
  }
  view.dispatch(closeHistory(tr).scrollIntoView().setMeta("uiEvent", "paste"));
}
