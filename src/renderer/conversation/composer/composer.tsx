import { atom, useAtomValue, useStore } from "jotai";
import { useImperativeHandle, useMemo, useRef, type MouseEvent, type ReactNode, type Ref } from "react";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import type { DraftAtom } from "./draft";
import { SendButton, StopButton } from "./send-button";
import { ComposerToolbar } from "./toolbar/composer-toolbar";
import type { ComposerTool } from "./toolbar/tool-order";
import { WritingField, type WritingHandle } from "./writing-field";
import { asMessage } from "./writing-rules";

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

/** Where the user writes: the text, and below it the tools and the button that sends. */
export function Composer({ ref, draft, tools, children, hasAttachments = false, isReplying, ...props }: ComposerProps) {
  const store = useStore();
  const field = useRef<WritingHandle>(null);
  const isRich = useAppSetting("richTextRenderingEnabled") ?? false;
  const attachesLongText = useAppSetting("longTextPasteAsAttachmentEnabled");
  const sendWithCmdEnter = useAppSetting("sendWithCmdEnter") ?? false;
  const hasText = useAtomValue(useMemo(() => atom((get) => get(draft).trim() !== ""), [draft]));

  const focus = () => field.current?.focus();
  useImperativeHandle(ref, () => ({ focus }), []);

  function send(): void {
    field.current?.flush();
    const text = asMessage(store.get(draft));
    if (isReplying || (!text && !hasAttachments)) return;
    store.set(draft, "");
    props.onSend(text);
  }

  /** A press on the box where there is no control means the text. */
  function onMouseDown(event: MouseEvent): void {
    const pressed = event.target as Element;
    if (!event.currentTarget.contains(pressed) || pressed.closest("button, a, input, textarea, [tabindex]")) return;
    if (pressed.scrollHeight > pressed.clientHeight) return; // its scrollbar
    event.preventDefault();
    focus();
  }

  return (
    <div className="chat-column shrink-0 pb-4">
      <div
        data-input-mode="chat"
        onMouseDown={onMouseDown}
        className="flex cursor-text flex-col rounded-lg border border-line bg-field shadow-raised transition-colors focus-within:border-outline/75 [&_button]:cursor-default"
      >
        {children}
        <WritingField
          ref={field}
          draft={draft}
          isRich={isRich}
          rules={{
            sendWithCmdEnter,
            onSubmit: send,
            onPasteFiles: props.onPasteFiles,
            onPasteLongText: attachesLongText ? props.onPasteLongText : undefined,
          }}
        />
        <ComposerToolbar tools={tools}>
          {isReplying ? (
            <StopButton
              onStop={() => {
                props.onStop();
                focus();
              }}
            />
          ) : (
            <SendButton
              canSend={hasText || hasAttachments}
              sendWithCmdEnter={sendWithCmdEnter}
              onToggleSendWithCmdEnter={(isOn) => {
                void store.set(updateAppSettingsAtom, { sendWithCmdEnter: isOn });
                focus();
              }}
              onSend={() => {
                send();
                focus();
              }}
            />
          )}
        </ComposerToolbar>
      </div>
    </div>
  );
}
