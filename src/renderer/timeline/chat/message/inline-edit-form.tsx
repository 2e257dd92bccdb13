/*
 * Lets a question be edited in place, with its attachments, and sent again. The draft comes from
 * `unsentEditOf` and holds the text and the tray of files; the component's own text state mirrors
 * it for drawing. Typing writes to both, while files from the button, a drop or a paste go into
 * the tray through `add`. The draft is ended only by a stored submit or by cancelling, so a failed
 * send keeps what was written.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { useEffect, useRef, useState, type ClipboardEvent, type KeyboardEvent } from "react";
import { AttachButton, attachmentsIn, AttachmentTiles, FileDropZone, useTrayEntries } from "../../../attachments";
import { pastedFiles } from "../../../lib/pasted-files";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import type { InlineEditResult } from "./message-actions";
import { unsentEditOf } from "./unsent-edits";

interface InlineEditFormProps {
  conversationId: string;
  message: ConversationMessage;
  /** Unless it answers that the edit is stored, the form stays as it is. */
  onSubmit(edit: InlineEditResult): Promise<boolean> | undefined;
  onCancel(): void;
}

/** While Chinese is being composed, Enter and Escape belong to the input method. */
const isComposing = (event: KeyboardEvent) => event.nativeEvent.isComposing || event.keyCode === 229;

/** A question in the place where it stands, to be changed and asked again. */
export function InlineEditForm({ conversationId, message, onSubmit, onCancel }: InlineEditFormProps) {
  // Taken once when the form mounts; a new `message` object on a later render does not replace the
  // draft.
  const [edit] = useState(() => unsentEditOf(conversationId, message));
  const [text, setText] = useState(edit.text);
  const { tray } = edit;
  // Attachments alone are enough to send; text of nothing but whitespace is not.
  const isEmpty = useTrayEntries(tray).length === 0 && text.trim() === "";
  const field = useRef<HTMLTextAreaElement>(null);
  const focus = () => field.current?.focus({ preventScroll: true });

  useEffect(() => {
    focus();
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
  }, []);

  // The draft's text is read again once `found` resolves, because it may differ from what the
  // first render took.
  useEffect(() => void edit.found.then(() => setText(edit.text)), [edit]);

  const submit = useAction("消息发送失败，请重试", async () => {
    // Waits for the files before the entries are read below. Only an explicit false stops the
    // sending.
    if (isEmpty || (await tray.arrival()) === false) return;
    // An answer of false or undefined leaves the draft and the form as they are.
    if (await onSubmit({ content: text.trim(), attachments: attachmentsIn(tray.entries()) })) edit.end();
  });
  function cancel(): void {
    // While a submit is running its outcome decides about the draft, so cancelling must not end it
    // first.
    if (submit.isBusy) return;
    edit.end();
    onCancel();
  }
  function add(files: File[], folders?: File[]): void {
    tray.add(files, folders);
    focus();
  }

  function cancelOnEscape(event: KeyboardEvent): void {
    // The keys of a picture's preview and menu pass through here too.
    if (event.key !== "Escape" || isComposing(event) || !event.currentTarget.contains(event.target as Node)) return;
    // Keeps handlers further up from acting on the same Escape.
    event.stopPropagation();
    cancel();
  }
  function submitOnEnter(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.shiftKey || isComposing(event)) return;
    // Enter sends, so the line break it would insert is held back; Shift+Enter still makes one.
    event.preventDefault();
    submit.run();
  }
  function onPaste(event: ClipboardEvent): void {
    const files = pastedFiles(event.clipboardData);
    // Without files the paste is left to the textarea, which inserts the text itself.
    if (files.length === 0) return;
    event.preventDefault();
    add(files);
  }

  return (
    <FileDropZone
      onFiles={add}
      onKeyDown={cancelOnEscape}
      className="flex flex-col rounded-lg border border-line bg-field focus-within:border-ring"
    >
      <AttachmentTiles tray={tray} onRemoved={focus} />
      <textarea
        ref={field}
        aria-label="编辑消息"
        placeholder="编辑消息..."
        value={text}
        readOnly={submit.isBusy}
        onChange={({ target }) => {
          setText(target.value);
          // Keeps the draft in step with the state, so the text is not held by this component
          // alone.
          edit.setText(target.value);
        }}
        onKeyDown={submitOnEnter}
        onPaste={onPaste}
        className="field-sizing-content max-h-[50vh] min-h-23 w-full resize-y bg-transparent px-4 pt-3 text-reading outline-none placeholder:text-muted-foreground"
      />
      <div className="flex flex-wrap items-center gap-2 p-2">
        <AttachButton onFiles={add} />
        <span className="flex-1" />
        <Button size="small" disabled={submit.isBusy} onClick={cancel}>
          取消 (Esc)
        </Button>
        <Button size="small" kind="primary" disabled={isEmpty} isBusy={submit.isBusy} onClick={() => submit.run()}>
          发送 (Enter)
        </Button>
      </div>
    </FileDropZone>
  );
}
