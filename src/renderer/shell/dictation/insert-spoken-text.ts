import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { focusHomeOfTab, isEditable } from "../../state/keys";

/** Writes where the caret is, as if it had been typed: in the composer, the notes, a terminal, a page of the browser. */
export async function insertSpokenText(text: string): Promise<void> {
  // In a page of the browser the person sees that no field has the caret: the words must not turn up elsewhere.
  if (!isEditable(document.activeElement) && !document.activeElement?.closest("[data-web-view]")) focusHomeOfTab();
  if (pasteIntoTerminal(text)) return;
  if (isEditable(document.activeElement) && document.execCommand("insertText", false, text)) return;
  try {
    await navigator.clipboard.writeText(text);
    toast.info("这里没有可以写字的地方", { description: "说的话已复制到剪贴板，可以粘贴到需要的地方。" });
  } catch (error) {
    toast.error("说的话没能写入", { description: `${text}\n${failureText(error)}`, duration: Infinity });
  }
}

/** A terminal takes nothing else for writing when the system has kept the end of a key press to itself. */
function pasteIntoTerminal(text: string): boolean {
  const field = document.activeElement;
  if (!field?.closest("[data-terminal-id]")) return false;
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", text);
  field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  return true;
}
