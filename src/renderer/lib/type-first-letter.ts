import { TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

/** The browser at times leaves the caret before the first letter of an empty paragraph, and all that follows. */
export function typeFirstLetter(view: EditorView, from: number, to: number, text: string): boolean {
  if (view.composing || from !== to || view.state.doc.resolve(from).parent.content.size > 0) return false;
  const change = view.state.tr.insertText(text, from);
  view.dispatch(change.setSelection(TextSelection.create(change.doc, from + text.length)).scrollIntoView());
  return true;
}
