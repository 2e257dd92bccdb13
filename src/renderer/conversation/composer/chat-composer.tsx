import { useAtom, useStore } from "jotai";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { chatDraftsAtom, conversationsAtom } from "../../shell/state";
import { replyAtomOf } from "../live-replies";
import type { ModelChoice } from "../model-choice";
import { sendMessage } from "../send-message";
import { Composer } from "./composer";

interface ChatComposerProps {
  conversationId: string;
  choices: readonly ModelChoice[];
  model: ModelChoice | undefined;
  isReplying: boolean;
}

/** Keeps what is written in a conversation, and sends it. */
export function ChatComposer({ conversationId, choices, model, isReplying }: ChatComposerProps) {
  const store = useStore();
  const [drafts, setDrafts] = useAtom(chatDraftsAtom);
  const text = drafts.get(conversationId) ?? "";
  const setText = (next: string) => setDrafts((all) => new Map(all).set(conversationId, next));

  async function send(): Promise<void> {
    if (!model) return;
    setText("");
    if (await sendMessage(store, model, { conversationId, text })) return;
    // What was refused comes back, unless something else has been written meanwhile.
    setDrafts((all) => (all.get(conversationId) ? all : new Map(all).set(conversationId, text)));
  }

  async function chooseModel({ modelId, channelId }: ModelChoice): Promise<void> {
    try {
      const changed = await desktopAPI.updateConversationModel(conversationId, modelId, channelId);
      store.set(conversationsAtom, (list) => list.map((each) => (each.id === conversationId ? changed : each)));
    } catch (error) {
      toast.error("模型没能切换", { description: error instanceof Error ? error.message : String(error) });
    }
  }

  return (
    <Composer
      text={text}
      onChange={setText}
      choices={choices}
      model={model}
      onChooseModel={(choice) => void chooseModel(choice)}
      isReplying={isReplying}
      onSend={() => void send()}
      onStop={() => void desktopAPI.stopGeneration(conversationId, store.get(replyAtomOf(conversationId))?.runId)}
    />
  );
}
