import { Mark } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

/**
 * The browser at times leaves the caret before the first letter of an empty paragraph, or behind words of another form,
 * and so before all that follows.
 */
export function typeFirstLetter(view: EditorView, from: number, to: number, text: string): boolean {
  if (view.composing || from !== to) return false;
  const { doc, storedMarks, tr } = view.state;
  const $from = doc.resolve(from);
  const { nodeBefore, nodeAfter, parent } = $from;
  const marks = storedMarks ?? $from.marks();
  const joins = (node: typeof nodeBefore) => node?.isText === true && Mark.sameSet(node.marks, marks);
  if (parent.content.size > 0 && (!nodeBefore?.isText || joins(nodeBefore) || joins(nodeAfter))) return false;
  const change = tr.insertText(text, from);
  view.dispatch(change.setSelection(TextSelection.create(change.doc, from + text.length)).scrollIntoView());
  return true;
}
