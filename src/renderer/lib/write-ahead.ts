/**
 * Whoever asks for a new place to write in begins at once, and means that place. Until it is there, their words wait in a
 * field that nobody sees: where they were before, Enter would send them to somebody else.
 */
import { WRITES_AHEAD, wordIsWritten } from "./hands";

let waiting: HTMLTextAreaElement | undefined;

/**
 * To be called at the press. Once the place is there, the returned function hands over what was written; `goOn` has to put
 * the words and the focus there in one go, so that no key falls between the two.
 */
export function writeAhead(label: string): (goOn: (words: string, hadFocus: boolean) => void) => Promise<void> {
  const field = document.createElement("textarea");
  const pasted: DataTransfer[] = [];
  field.setAttribute(WRITES_AHEAD, "");
  field.ariaLabel = label;
  field.className = "pointer-events-none fixed bottom-1/4 left-1/2 size-px resize-none opacity-0";
  field.addEventListener("paste", (event) => {
    if (!event.clipboardData?.files.length) return;
    event.preventDefault();
    // The event's own data is empty as soon as that is over.
    const copy = new DataTransfer();
    for (const file of event.clipboardData.files) copy.items.add(file);
    pasted.push(copy);
  });
  // Who is impatient asks twice.
  field.value = waiting?.value ?? "";
  document.body.append(field);
  field.focus({ preventScroll: true });
  waiting?.remove();
  waiting = field;

  return async (goOn) => {
    await wordIsWritten();
    if (waiting !== field) return;
    waiting = undefined;
    goOn(field.value, document.activeElement === field);
    field.remove();
    for (const clipboardData of pasted)
      document.activeElement?.dispatchEvent(
        new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
      );
  };
}
