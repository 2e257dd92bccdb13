/**
 * What people write reaches the model character for character. A draft is only text: mentions and quotes are tokens in
 * it, shown as chips.
 */
import { atom, useAtomValue, useStore } from "jotai";
import { useImperativeHandle, useMemo, useRef, type MouseEvent, type ReactNode, type Ref } from "react";
import { missingCoreAtom } from "../../state/core-target/core-target-atoms";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import type { ChipRules } from "./chip-rules";
import type { DraftAtom } from "./draft";
import { PlanModeBorder } from "./plan-mode-border";
import { SendButton, StopButton } from "./send-button";
import { ComposerToolbar } from "./toolbar/composer-toolbar";
import type { ComposerTool } from "./toolbar/shown-tools";
import { WritingField, type WritingHandle } from "./writing-field";
import { asMessage } from "./writing-rules";

export type ComposerHandle = Pick<WritingHandle, "focus" | "insertChips" | "exchangeQuote" | "insertText">;

interface ComposerProps {
  ref: Ref<ComposerHandle>;
  mode: "chat" | "agent";
  draft: DraftAtom;
  placeholder?: string;
  /** Nothing can be written or sent. */
  isDisabled?: boolean;
  /** The box says by its outline that an agent will only plan. */
  isPlanning?: boolean;
  /** With them the text can hold mentions and quotes. */
  chips?: ChipRules;
  tools: readonly ComposerTool[];
  /** Stands in the box, above the text: the files that go with the message. */
  children?: ReactNode;
  /** Then a message needs no text. */
  hasAttachments?: boolean;
  isReplying: boolean;
  /** A message may be sent while a reply is written; it then waits for its turn. */
  canQueue?: boolean;
  isStopping?: boolean;
  /** What the stop button says that it does. */
  stopEffect?: string;
  /** The draft is empty by then. */
  onSend(text: string): void;
  onStop(): void;
  onPasteFiles?(files: File[]): void;
  /** Gets a long pasted text in place of the editor, when the user has chosen so in the settings. */
  onPasteLongText?(text: string): void;
}

/** Where the user writes: the text, and below it the tools and the button that sends. */
export function Composer({ ref, draft, tools, children, hasAttachments = false, isReplying, ...props }: ComposerProps) {
  const { mode, placeholder = "写点什么…", isDisabled = false, isPlanning = false, canQueue = false } = props;
  const missingCore = useAtomValue(missingCoreAtom);
  const store = useStore();
  const field = useRef<WritingHandle>(null);
  const isRich = useAppSetting("richTextRenderingEnabled") ?? false;
  const attachesLongText = useAppSetting("longTextPasteAsAttachmentEnabled");
  const sendWithCmdEnter = useAppSetting("sendWithCmdEnter") ?? false;
  const hasText = useAtomValue(useMemo(() => atom((get) => get(draft).trim() !== ""), [draft]));
  const takesMessage = !isDisabled && (!isReplying || canQueue);
  const canSend = takesMessage && (hasText || hasAttachments);

  const focus = () => field.current?.focus();
  useImperativeHandle(
    ref,
    () => ({
      focus,
      insertChips: (chips) => field.current?.insertChips(chips),
      exchangeQuote: (before, after) => field.current?.exchangeQuote(before, after),
      insertText: (text) => field.current?.insertText(text),
    }),
    [],
  );

  function send(): void {
    field.current?.flush();
    const text = asMessage(store.get(draft));
    if (!takesMessage || (!text && !hasAttachments)) return;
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
        data-input-mode={mode}
        data-tour="composer"
        onMouseDown={onMouseDown}
        className={`relative flex cursor-text flex-col rounded-lg border bg-field shadow-raised transition-colors [&_button]:cursor-default ${isPlanning ? "plan-mode-border border-transparent" : "border-line focus-within:border-outline/75"}`}
      >
        {isPlanning && <PlanModeBorder />}
        {children}
        <WritingField
          ref={field}
          draft={draft}
          isRich={isRich}
          placeholder={missingCore ? `「${missingCore}」还没有连接，写下的内容会保留` : placeholder}
          isDisabled={isDisabled}
          rules={{
            sendWithCmdEnter,
            chips: props.chips,
            onSubmit: send,
            onPasteFiles: props.onPasteFiles,
            onPasteLongText: attachesLongText ? props.onPasteLongText : undefined,
          }}
        />
        <ComposerToolbar tools={tools}>
          {(!isReplying || canSend) && (
            <SendButton
              canSend={canSend}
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
          {isReplying && (
            <StopButton
              isStopping={props.isStopping}
              effect={props.stopEffect}
              onStop={() => {
                props.onStop();
                focus();
              }}
            />
          )}
        </ComposerToolbar>
      </div>
    </div>
  );
}
