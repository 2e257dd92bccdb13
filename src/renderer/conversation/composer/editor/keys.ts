/*
 * Decides what a key press does before the editor's own keymaps get it: true ends the matter,
 * false passes it on. `pressKey` asks in a fixed order: the chips' suggestions, Enter, Backspace
 * in an empty list item, and last the Ctrl shortcuts of a Mac. `pressEnter` goes from special
 * places to ordinary ones: code, a typed fence, sending, list items, then other text.
 */
import type { Editor } from "@tiptap/core";
import { isMac } from "../../../lib/platform";
import { endsInCode, isEnter, meaningOfEnter, type WritingRules } from "../writing-rules";

/** Answers whether the key is used up. */
export function pressKey(editor: Editor, event: KeyboardEvent, rules: WritingRules): boolean {
  if (rules.chips?.onKey(event)) {
    // The Escape that closes a list of suggestions means nothing to the view around it.
    event.stopPropagation();
    return true;
  }
  if (isEnter(event)) return pressEnter(editor, event, rules);
  if (event.key === "Backspace") return isInEmptyItem(editor) && editor.commands.liftListItem("listItem");

  // Cmd+B belongs to the sidebar.
  const isMacCtrl = isMac() && event.ctrlKey;
  if (!isMacCtrl || event.metaKey || event.altKey || event.shiftKey) return false;
  // The plain setup has neither mark, so the lookup gives undefined and the key is passed on.
  const mark =
    event.key === "b" ? editor.schema.marks.bold : event.key === "s" ? editor.schema.marks.strike : undefined;
  return mark !== undefined && editor.commands.toggleMark(mark);
}

function pressEnter(editor: Editor, event: KeyboardEvent, rules: WritingRules): boolean {
  const { commands, schema, state } = editor;
  const { $from } = state.selection;
  if ($from.parent.type.spec.code) return event.shiftKey && commands.newlineInCode();

  // Block ends and leaves both count as a line feed, so the rules judge the message line by line
  // up to the caret.
  const before = state.doc.textBetween(0, $from.pos, "\n", "\n");
  // A single child means one unbroken run of text. "```ts" captures "ts", and a bare fence
  // captures "", which still matches.
  const fence = $from.parent.childCount === 1 && /^```([\w+#-]*)$/.exec($from.parent.textContent);
  if (schema.nodes.codeBlock && fence && endsInCode(before) && editor.can().setCodeBlock()) {
    const line = { from: $from.start(), to: $from.end() };
    return editor.chain().deleteRange(line).setCodeBlock({ language: fence[1]! }).scrollIntoView().run();
  }

  // Sending is settled before the list branches, so Enter can send from inside an item. Those
  // branches in turn precede "line", so within an item that meaning splits the item instead of
  // adding a hard break.
  const meaning = meaningOfEnter(event, rules.sendWithCmdEnter, before);
  // A key that is still held may have answered a request a moment ago.
  if (meaning === "send" && event.repeat) return true;
  if (meaning === "send") rules.onSubmit();
  else if (isInEmptyItem(editor)) commands.liftListItem("listItem");
  else if (isInItem(editor)) commands.splitListItem("listItem");
  else if (meaning === "line") commands.setHardBreak();
  else commands.first(({ commands }) => [() => commands.liftEmptyBlock(), () => commands.splitBlock()]);
  if (meaning !== "send") editor.commands.scrollIntoView();
  return true;
}

/**
 * The depth check keeps `node(-1)` from reaching above the document when the selection lies at its
 * top.
 */
function isInItem({ state: { selection } }: Editor): boolean {
  return selection.$from.depth > 1 && selection.$from.node(-1).type.name === "listItem";
}

/**
 * A chip may add no text, hence the check of the content's size. The item's whole text is checked
 * too: an empty first line above a filled nested list is no empty item.
 */
function isInEmptyItem(editor: Editor): boolean {
  const { empty, $from } = editor.state.selection;
  return empty && isInItem(editor) && $from.parent.content.size === 0 && $from.node(-1).textContent === "";
}
