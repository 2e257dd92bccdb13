import type { Store } from "../../state";
import { quotePassage } from "../../timeline";

/** What can be done with text that is selected or being written. */
export const textCommands = {
  quote: "引用到输入框",
  undo: "撤销",
  redo: "重做",
  cut: "剪切",
  copy: "复制",
  paste: "粘贴",
  pastePlain: "粘贴并匹配样式",
  delete: "删除",
  selectAll: "全选",
};
export type TextCommand = keyof typeof textCommands;

interface TextPlace {
  isEditable: boolean;
  hasSelection: boolean;
  /** What is selected stands in the messages of an agent session, or in a file that is shown beside them. */
  isQuotable: boolean;
  isMac: boolean;
}

/** The entries of the menu, in groups. Without any no menu opens. */
export function commandsFor({ isEditable, hasSelection, isQuotable, isMac }: TextPlace): TextCommand[][] {
  const quoting: TextCommand[][] = hasSelection && isQuotable ? [["quote"]] : [];
  if (!isEditable) return hasSelection ? [...quoting, ["copy"]] : [];
  const pasting: TextCommand[] = isMac ? ["paste", "pastePlain"] : ["paste"];
  return [...quoting, ["undo", "redo"], ["cut", "copy", ...pasting, "delete"], ["selectAll"]];
}

/** `field` is what has the focus. Only the browser's editing commands keep a field's history of changes whole. */
export function canRun(command: TextCommand, field: HTMLElement): boolean {
  switch (command) {
    case "quote":
      return hasSelectedText();
    case "undo":
    case "redo":
      // An editor has a history of its own, of which the browser knows nothing.
      return field.isContentEditable || document.queryCommandEnabled(command);
    case "paste":
    case "pastePlain":
      return !field.matches(":read-only");
    case "cut":
    case "copy":
      return hasSelectedText() && !field.matches(command === "cut" ? ":read-only, [type=password]" : "[type=password]");
    case "delete":
      return hasSelectedText() && !field.matches(":read-only");
    case "selectAll":
      return document.queryCommandEnabled(command);
  }
}

export const hasSelectedText = () => Boolean(getSelection()?.toString());

export const selectionStart = () => (hasSelectedText() ? getSelection()!.getRangeAt(0).startContainer : undefined);

export async function run(command: TextCommand, field: HTMLElement, store: Store): Promise<void> {
  if (command === "quote") return quotePassage(store, selectionStart()!, getSelection()!.toString());
  if (command === "paste" || command === "pastePlain") return paste(field, command === "pastePlain");
  if (command === "undo" || command === "redo") {
    const inputType = command === "undo" ? "historyUndo" : "historyRedo";
    const isLeftToBrowser = field.dispatchEvent(new InputEvent("beforeinput", { inputType, ...offered }));
    if (!isLeftToBrowser) return;
  }
  document.execCommand(command);
}

const offered = { bubbles: true, cancelable: true };

/** As with the keys, the view is asked first: it may take a picture or formatted text. */
async function paste(field: HTMLElement, isPlain: boolean): Promise<void> {
  const clipboardData = new DataTransfer();
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types.filter((each) => !isPlain || each === "text/plain")) {
      const content = await item.getType(type);
      if (type.startsWith("text/")) clipboardData.setData(type, await content.text());
      else clipboardData.items.add(new File([content], `image.${type.split("/")[1]}`, { type }));
    }
  }
  // The clipboard took its time, and the text is not meant for another field.
  if (document.activeElement !== field) return;
  const text = clipboardData.getData("text/plain");
  const isLeftToBrowser = field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, ...offered }));
  if (isLeftToBrowser && text) document.execCommand("insertText", false, text);
}
