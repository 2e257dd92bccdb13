/*
 * Edits the text and attachments of a question in place. Its state starts from the message and
 * does not follow later changes to it. Files that are picked, pasted or dropped become entries
 * asynchronously and join the list through `add`. Submitting trims the text, sorts the entries
 * into kept and new, and hands them to `onSubmit`; taking the form away afterwards is left to the
 * owner of the callbacks.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { Paperclip, X } from "lucide-react";
import { useRef, useState, type ClipboardEvent, type DragEvent, type KeyboardEvent } from "react";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { existingEntries, pickAttachments, readAttachments, type EditedAttachment } from "./edited-attachments";
import type { InlineEditResult } from "./message-actions";

interface InlineEditFormProps {
  message: ConversationMessage;
  onSubmit(edit: InlineEditResult): void;
  onCancel(): void;
}

/** A question in the place where it stands, to be changed and asked again. */
export function InlineEditForm({ message, onSubmit, onCancel }: InlineEditFormProps) {
  const [text, setText] = useState(message.content);
  const [entries, setEntries] = useState(() => existingEntries(message.attachments));
  const [isDropTarget, setIsDropTarget] = useState(false);
  // A ref rather than state, because it changes at once: a second Enter before the next render is
  // already stopped. It is not set back, so one mounted form submits at most once.
  const isSubmitted = useRef(false);
  // Attachments alone are enough to send; whitespace alone is not.
  const isEmpty = text.trim() === "" && entries.length === 0;

  // Appends to the list as it is when the files are ready, not as it was when reading began.
  // Entries removed in the meantime stay removed, and two reads that overlap both arrive, in the
  // order in which they finish.
  const add = async (more: Promise<EditedAttachment[]>) => {
    const added = await more;
    setEntries((before) => [...before, ...added]);
  };
  function submit() {
    // The emptiness check is needed here too, since Enter does not pass through the disabled
    // button.
    if (isEmpty || isSubmitted.current) return;
    isSubmitted.current = true;
    // Entries of existing a, new b and existing c give a and c as kept and b as new. An attachment
    // that was removed from the list appears in neither.
    onSubmit({
      content: text.trim(),
      keepExistingAttachments: entries.flatMap((entry) => (entry.kind === "existing" ? [entry.attachment] : [])),
      newAttachments: entries.flatMap((entry) => (entry.kind === "new" ? [entry.attachment] : [])),
    });
  }
  function onKeyDown(event: KeyboardEvent) {
    // While Chinese is being composed, these keys belong to the input method.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    // Escape is kept from handlers further up, which might close something else as well.
    if (event.key === "Escape") {
      event.stopPropagation();
      onCancel();
    } else if (event.key === "Enter" && !event.shiftKey) {
      // Without this the textarea would also insert a line break. Shift+Enter does not get here
      // and does just that.
      event.preventDefault();
      submit();
    }
  }
  function onPaste(event: ClipboardEvent) {
    const files = [...event.clipboardData.files];
    // A paste without files is left to the browser, so text goes in as usual.
    if (files.length === 0) return;
    event.preventDefault();
    void add(readAttachments(files));
  }
  // Cancelling the default on drag over is what lets the element accept a drop, and on drop it
  // keeps the browser from opening the file. Stopping the event keeps a drop area further out from
  // taking the same files.
  function onDrag(event: DragEvent, isOver: boolean) {
    event.preventDefault();
    event.stopPropagation();
    setIsDropTarget(isOver);
  }

  return (
    <div
      onDragOver={(event) => onDrag(event, true)}
      onDragLeave={(event) => onDrag(event, false)}
      onDrop={(event) => {
        onDrag(event, false);
        // The list is copied during the event, because the browser empties `dataTransfer` once the
        // event is over.
        void add(readAttachments([...event.dataTransfer.files]));
      }}
      className={`rounded-lg border bg-field p-3 ${isDropTarget ? "border-primary bg-primary-soft" : "border-line"}`}
    >
      {entries.length > 0 && (
        <ul aria-label="附件" className="mb-2 flex flex-wrap gap-2">
          {entries.map(({ id, attachment: { filename } }) => (
            <li key={id} className="flex max-w-60 items-center gap-1 rounded-md border border-border pl-2 text-control">
              <Paperclip aria-hidden className="size-4 shrink-0 text-muted-foreground" />
              <span className="one-line" title={filename}>
                {filename}
              </span>
              <IconButton
                size="small"
                label={`移除 ${filename}`}
                icon={<X />}
                onClick={() => setEntries(entries.filter((entry) => entry.id !== id))}
              />
            </li>
          ))}
        </ul>
      )}
      <textarea
        autoFocus
        aria-label="编辑消息"
        placeholder="编辑消息..."
        value={text}
        onChange={({ target }) => setText(target.value)}
        onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        className="field-sizing-content max-h-[50vh] min-h-23 w-full resize-y bg-transparent text-reading outline-none"
      />
      <div className="flex flex-wrap justify-end gap-2">
        <span className="mr-auto flex">
          <Button size="small" kind="quiet" icon={<Paperclip />} onClick={() => void add(pickAttachments())}>
            添加附件
          </Button>
        </span>
        <Button size="small" onClick={onCancel}>
          取消 (Esc)
        </Button>
        <Button size="small" kind="primary" disabled={isEmpty} onClick={submit}>
          发送 (Enter)
        </Button>
      </div>
    </div>
  );
}
