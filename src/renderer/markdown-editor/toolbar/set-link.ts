import type { Editor } from "@tiptap/core";
import { isLinkAddress } from "../document/schema";

/** Where the link leads in which the caret stands, as it is written. */
export const addressAtCaret = (editor: Editor) => (editor.getAttributes("link").href as string | undefined) ?? "";

export function removeLink(editor: Editor): void {
  editor.chain().extendMarkRange("link").unsetLink().run();
}

/** Leads the chosen words, or the link in which the caret stands, to what someone has typed as its address. */
export function setLink(editor: Editor, typed: string): void {
  const isLink = editor.isActive("link");
  if (isLink && typed === addressAtCaret(editor)) return;
  if (!typed) return removeLink(editor);
  const href = isLinkAddress(typed) ? typed : `https://${typed}`;
  if (isLink || !editor.state.selection.empty) {
    const chain = isLink ? editor.chain().extendMarkRange("link") : editor.chain();
    chain.setMark("link", { href, title: null, reference: null, isBare: false }).run();
    return;
  }
  // Without a selection the address itself is what people click.
  const marks = [{ type: "link", attrs: { href, isBare: href === typed } }];
  editor.chain().insertContent({ type: "text", text: typed, marks }).run();
}
