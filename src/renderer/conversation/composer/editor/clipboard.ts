import { closeHistory } from "@tiptap/pm/history";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { CellSelection } from "@tiptap/pm/tables";
import type { EditorView } from "@tiptap/pm/view";
import { fillInChips, readWithChips } from "../markdown/chips";
import { readClipboardHtml } from "../markdown/read-html";
import { readMarkdown, readPlainText } from "../markdown/read-markdown";
import { writeMarkdown, writeRange } from "../markdown/write-markdown";
import { handOver, type WritingRules } from "../writing-rules";
import { NOT_TYPED } from "./typed-mentions";

export function paste(view: EditorView, clipboard: DataTransfer, isRich: boolean, rules: WritingRules): void {
  const { schema, selection } = view.state;
  const text = withLineFeeds(clipboard.getData("text/plain"));
  const isFormatted = isRich && !selection.$from.parent.type.spec.code;
  const page = isFormatted ? readClipboardHtml(clipboard.getData("text/html"), schema) : undefined;
  const pageText = page ? writeMarkdown(page).trim() : "";
  if (handOver(clipboard, pageText || text, rules)) return;

  // In the middle of a line "- 1" is no list.
  const continuesLine = selection.$from.parentOffset > 0 && !text.includes("\n");
  if (page && pageText) insertBlocks(view, page.children);
  else if (isFormatted && text && !continuesLine) insertBlocks(view, readWithChips(text, schema, readMarkdown));
  else insertText(view, text);
}

/** Puts text in place of the selection, line for line and blank for blank. */
export function insertText(view: EditorView, text: string): void {
  const { schema, selection, tr } = view.state;
  if (text === "") return;
  if (selection.$from.parent.type.spec.code) applyAlone(view, tr.insertText(withLineFeeds(text)));
  else insertBlocks(view, readWithChips(withLineFeeds(text), schema, readPlainText));
}

function insertBlocks(view: EditorView, blocks: readonly Node[]): void {
  const { schema, tr } = view.state;
  // The caret comes to stand behind code and tables, where the user goes on writing.
  const endsClosed = ["codeBlock", "table"].includes(blocks.at(-1)!.type.name);
  applyAlone(view, tr.replaceSelection(sliceOf(endsClosed ? [...blocks, schema.node("paragraph")] : blocks)));
}

/** Undoing it leaves what was typed just before. */
function applyAlone(view: EditorView, change: Transaction): void {
  view.dispatch(closeHistory(change).setMeta(NOT_TYPED, true).scrollIntoView());
}

/** A paragraph at either end joins the line in which it lands; a list or a block of code stays whole. */
export function sliceOf(blocks: readonly Node[]): Slice {
  const openness = (block: Node | undefined) => (block?.type.name === "paragraph" ? 1 : 0);
  return new Slice(Fragment.from(blocks), openness(blocks[0]), openness(blocks.at(-1)));
}

/** The clipboard gets Markdown and no HTML. Answers whether there was something to copy. */
export function copy(view: EditorView, event: ClipboardEvent): boolean {
  const { doc, selection, tr } = view.state;
  if (selection.empty || !event.clipboardData) return false;
  const text =
    selection instanceof CellSelection ? writeCells(selection) : writeRange(doc, selection.from, selection.to);
  event.preventDefault();
  event.clipboardData.setData("text/plain", fillInChips(text, selection.content().content));
  if (event.type === "cut") applyAlone(view, tr.deleteSelection());
  return true;
}

function writeCells(selection: CellSelection): string {
  const table = selection.$anchorCell.node(-1);
  const { content } = selection.content();
  return writeMarkdown(content.firstChild?.type === table.type ? table : table.copy(content));
}

export const withLineFeeds = (text: string) => text.replace(/\r\n?/g, "\n");
