/*
 * Gathers what one conversation needs for writing, namely its draft, its attachment tray and its
 * toolbar tools, and hands it to the shared Composer. Reply and message state is read from the
 * conversation's atoms and decides which tools are enabled. Sending, stopping and clearing go to
 * helpers that work on the store. Buttons and shortcuts share the same functions, and tools that
 * take the focus away give it back through the composer handle.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { Eraser, Lightbulb } from "lucide-react";
import { useRef } from "react";
import { AttachButton, AttachmentTiles, draftTrayOf, useTrayEntries } from "../../attachments";
import { useVoiceInputEnabled, VoiceInputButton } from "../../controls/voice-input-button";
import { sayAloud } from "../../lib/say-aloud";
import { chatDraftsAtom } from "../../state";
import { shortcutOf, useShortcut } from "../../state/keys";
import { IconButton } from "../../ui/icon-button";
import { ContextControl } from "./context/context-control";
import { clearContext } from "./context/context-dividers";
import { ChatModelSelector } from "./chat-model-selector";
import { thinkingEnabledAtom, useHasThinkingSwitch } from "./model-state";
import { sendDraft } from "./sending/send-draft";
import { stopReply } from "./sending/send-message";
import { chatStateOf } from "./state/chat-state";
import { ToolSelectorPopover } from "./tools/tool-selector";
import { useDraft } from "../composer/draft";
import { Composer, type ComposerHandle } from "../composer/composer";
import { useShownTools } from "../composer/toolbar/shown-tools";

/** Keeps what is written in a conversation, and sends it. */
export function ChatComposer({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const state = chatStateOf(conversationId);
  const isReplying = useAtomValue(state.isReplying);
  const isStopping = useAtomValue(state.isStopping);
  // Messages that are not loaded yet count as none, so the clear button stays disabled until there
  // is something to clear.
  const hasMessages = (useAtomValue(state.messages)?.length ?? 0) > 0;
  // One remembered value for all conversations, so a change here applies to the others too. Where
  // the model has no switch the value is kept, but the button shows as disabled and not pressed.
  const [isThinking, setIsThinking] = useAtom(thinkingEnabledAtom);
  const hasSwitch = useHasThinkingSwitch(conversationId);
  const composer = useRef<ComposerHandle>(null);
  const draft = useDraft(chatDraftsAtom, conversationId);
  const tray = draftTrayOf(conversationId);
  const hasAttachments = useTrayEntries(tray).length > 0;

  // Waits for the next frame, so that the click and the render it causes are over before the focus
  // moves. If the composer is gone by then, nothing happens.
  const focus = () => requestAnimationFrame(() => composer.current?.focus());
  const stop = () => stopReply(store, conversationId);
  // The shortcut needs no check of its own: clearContext returns early while a reply is written or
  // when there is no message. It also reports a failed change itself, so the promise can be
  // dropped.
  const clear = () => void clearContext(store, conversationId);
  useShortcut("clear-context", clear);
  // With nothing left to stop the key would delete what is being written.
  useShortcut("stop-generation", () => isReplying && stop());

  // Serves both the button and pasted files.
  function attach(files: File[]): void {
    tray.add(files);
    focus();
  }

  const isVoiceEnabled = useVoiceInputEnabled();
  const tools = useShownTools("chat", {
    model: <ChatModelSelector conversationId={conversationId} onChosen={focus} />,
    attach: <AttachButton onFiles={attach} />,
    thinking: (
      <IconButton
        label={isThinking ? "关闭思考模式" : "开启思考模式"}
        tooltip={hasSwitch ? undefined : "这个模型自己决定是否思考"}
        aria-pressed={hasSwitch && isThinking}
        disabled={!hasSwitch}
        icon={<Lightbulb />}
        onClick={() => {
          // Both lines use the value of the current render, so the spoken text must name the
          // opposite state: with false, true is stored and "思考模式已开启" is said.
          setIsThinking(!isThinking);
          focus();
          sayAloud(isThinking ? "思考模式已关闭" : "思考模式已开启");
        }}
      />
    ),
    speech: isVoiceEnabled && <VoiceInputButton />,
    tools: <ToolSelectorPopover />,
    context: <ContextControl conversationId={conversationId} />,
    clear: (
      <IconButton
        label="清除上下文"
        tooltip={`清除上下文 (${shortcutOf("clear-context").text})`}
        icon={<Eraser />}
        disabled={isReplying || !hasMessages}
        onClick={() => {
          clear();
          focus();
        }}
      />
    ),
  });

  return (
    <Composer
      ref={composer}
      mode="chat"
      draft={draft}
      tools={tools}
      isReplying={isReplying}
      isStopping={isStopping}
      canQueue={isStopping}
      onSend={(text) => void sendDraft(store, conversationId, text)}
      onStop={stop}
      hasAttachments={hasAttachments}
      onPasteFiles={attach}
      onPasteLongText={tray.addText}
    >
      <AttachmentTiles tray={tray} onRemoved={focus} onTakeText={(text) => composer.current?.insertText(text)} />
    </Composer>
  );
}
