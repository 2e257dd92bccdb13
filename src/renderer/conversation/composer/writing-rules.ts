import { pastedFiles } from "../../lib/pasted-files";
import type { ChipRules } from "./chip-rules";

/** What the view around a field for writing decides. It is asked anew at every key and paste. */
export interface WritingRules {
  sendWithCmdEnter: boolean;
  chips?: ChipRules;
  onSubmit(): void;
  onPasteFiles?(files: File[]): void;
  onPasteLongText?(text: string): void;
}

/** How the field meets the user. */
export interface FieldState {
  /** The field's name. Without one it is the composer, to which the focus returns. */
  label?: string;
  placeholder: string;
  isDisabled: boolean;
}

export const fieldMarks = ({ label, placeholder, isDisabled }: FieldState) => ({
  "aria-label": label ?? "消息",
  "aria-placeholder": placeholder,
  ...(isDisabled && { "aria-disabled": "true" as const }),
  ...(!label && { "data-riziro-navigation-home": "" }),
});

const longTextLength = 2000;

type Press = Pick<KeyboardEvent, "key" | "keyCode" | "isComposing" | "shiftKey" | "ctrlKey" | "metaKey">;

/** The Enter that ends a composition of Chinese text belongs to the input method. */
export const isEnter = ({ key, keyCode, isComposing }: Press) => key === "Enter" && !isComposing && keyCode !== 229;

/** Whether a fence of backticks has been opened and not closed. */
export const endsInCode = (text: string) => (text.match(/^ {0,3}`{3,}[^`\n]*$/gm)?.length ?? 0) % 2 === 1;

/** What Enter does outside lists and formatted code. `before` is the text in front of the caret. */
export function meaningOfEnter(press: Press, sendWithCmdEnter: boolean, before: string): "send" | "line" | "paragraph" {
  if (press.ctrlKey || press.metaKey) return sendWithCmdEnter ? "send" : press.shiftKey ? "line" : "paragraph";
  if (press.shiftKey || endsInCode(before)) return "line";
  return sendWithCmdEnter ? "paragraph" : "send";
}

/** Gives the view what is its to take of a paste, and answers whether there was any. */
export function handOver(clipboard: DataTransfer, text: string, rules: WritingRules): boolean {
  const files = pastedFiles(clipboard);
  if (files.length > 0 && rules.onPasteFiles) rules.onPasteFiles(files);
  else if (text.length >= longTextLength && rules.onPasteLongText) rules.onPasteLongText(text);
  else return false;
  return true;
}

/** Without the blank lines around it. The first line keeps its indentation. */
export const asMessage = (draft: string) => draft.trimEnd().replace(/^\s*\n/, "");
