/*
 * Connects the composer of a conversation to the shared drafts, the reply state and the tools
 * beside the text. The text lives in a map of drafts keyed by conversation, so typing, clearing
 * and restoring all go through that map. Sending empties the draft first and then waits for the
 * answer. The shortcuts and the buttons for stopping and clearing share the same functions.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { Brain, Eraser } from "lucide-react";
import { useRef } from "react";
import { shortcutOf, useShortcut } from "../../shell/keys";
import { chatDraftsAtom } from "../../shell/state";
import { IconButton } from "../../ui/icon-button";
import { ContextControl } from "../context/context-control";
import { clearContext } from "../context/context-dividers";
import { ModelSelector } from "../models/model-selector";
import { thinkingEnabledAtom } from "../models/model-state";
import { sendChatMessage, stopReply } from "../sending/send-message";
import { chatStateOf } from "../state/chat-state";
import { Composer } from "./composer";

/** Keeps what is written in a conversation, and sends it. */
export function ChatComposer({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const state = chatStateOf(conversationId);
  const isReplying = useAtomValue(state.isReplying);
  const hasMessages = (useAtomValue(state.messages)?.length ?? 0) > 0;
  const [isThinking, setIsThinking] = useAtom(thinkingEnabledAtom);
  const area = useRef<HTMLTextAreaElement>(null);
  const [drafts, setDrafts] = useAtom(chatDraftsAtom);
  const text = drafts.get(conversationId) ?? "";
  // The map is copied because Jotai compares by identity: a change inside the old map would cause
  // no render.
  const setText = (next: string) => setDrafts((all) => new Map(all).set(conversationId, next));

  // Waits for the next frame, so that the focus is set after the click or key that asked for it
  // has been handled.
  const focus = () => requestAnimationFrame(() => area.current?.focus());
  const stop = () => stopReply(store, conversationId);
  const clear = () => void clearContext(store, conversationId);
  useShortcut("focus-input", focus);
  useShortcut("clear-context", clear);
  useShortcut("stop-generation", stop, { isActive: isReplying });

  async function send(): Promise<void> {
    // The draft is emptied before the wait, so the user can write on at once. The constant `text`
    // still holds what this render showed, and serves both the sending and the return of a refused
    // message. An empty draft counts as nothing written, while a draft with new words makes the
    // update return the same map.
    setText("");
    if (await sendChatMessage(store, conversationId, { text, attachments: [] })) return;
    // What was refused comes back, unless something else has been written meanwhile.
    setDrafts((all) => (all.get(conversationId) ? all : new Map(all).set(conversationId, text)));
  }

  return (
    <Composer
      ref={area}
      text={text}
      onChange={setText}
      isReplying={isReplying}
      onSend={() => void send()}
      onStop={stop}
    >
      <ModelSelector conversationId={conversationId} onChosen={focus} />
      <IconButton
        label={isThinking ? "关闭思考模式" : "开启思考模式"}
        aria-pressed={isThinking}
        icon={<Brain />}
        onClick={() => {
          setIsThinking(!isThinking);
          focus();
        }}
      />
      <ContextControl conversationId={conversationId} />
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
    </Composer>
  );
}
