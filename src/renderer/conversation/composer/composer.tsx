import { useAtom } from "jotai";
import { ArrowUp, Square } from "lucide-react";
import { Fragment, useEffect, useImperativeHandle, useRef, type KeyboardEvent, type ReactNode, type Ref } from "react";
import { Button } from "../../ui/button";
import type { DraftAtom } from "./chat-draft";
import type { ComposerTool } from "./toolbar/tool-order";

export interface ComposerHandle {
  focus(): void;
}

interface ComposerProps {
  ref: Ref<ComposerHandle>;
  draft: DraftAtom;
  tools: readonly ComposerTool[];
  /** Stands in the box, above the text: the files that go with the message. */
  children?: ReactNode;
  /** Then a message needs no text. */
  hasAttachments?: boolean;
  isReplying: boolean;
  /** The draft is empty by then. */
  onSend(text: string): void;
  onStop(): void;
  onPasteFiles?(files: File[]): void;
  /** Gets a long pasted text in place of the editor, when the user has chosen so in the settings. */
  onPasteLongText?(text: string): void;
}

/** Where the user writes. Enter sends, with Shift it begins a new line. */
export function Composer({ ref, draft, tools, children, hasAttachments, isReplying, ...props }: ComposerProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useAtom(draft);
  const canSend = (text.trim() !== "" || hasAttachments) && !isReplying;

  useImperativeHandle(ref, () => ({ focus: () => area.current?.focus() }), []);
  useEffect(() => {
    if (!document.querySelector(":focus-visible")) area.current?.focus();
  }, []);

  function send() {
    setText("");
    props.onSend(text);
  }

  function onKeyDown(event: KeyboardEvent) {
    // The Enter that ends a composition of Chinese text belongs to the input method.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    if (canSend) send();
  }

  return (
    <div className="chat-column pb-4">
      <div className="flex flex-col rounded-lg border border-line bg-field shadow-raised focus-within:border-ring">
        {children}
        <textarea
          ref={area}
          data-riziro-navigation-home
          aria-label="消息"
          placeholder="写点什么…"
          rows={1}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={(event) => {
            if (event.clipboardData.files.length === 0 || !props.onPasteFiles) return;
            event.preventDefault();
            props.onPasteFiles([...event.clipboardData.files]);
          }}
          className="field-sizing-content max-h-[40vh] min-h-12 resize-none bg-transparent px-4 pt-3 pb-1 text-reading outline-none placeholder:text-muted-foreground"
        />
        <div className="flex items-center gap-2 p-2">
          {tools.map(({ key, node }) => (
            <Fragment key={key}>{node}</Fragment>
          ))}
          <span className="flex-1" />
          {isReplying ? (
            <Button icon={<Square />} onClick={() => props.onStop()}>
              停止
            </Button>
          ) : (
            <Button kind="primary" icon={<ArrowUp />} disabled={!canSend} onClick={send}>
              发送
            </Button>
          )}
        </div>
      </div>
    </div>
  );
}
