/*
 * Connects the general model selector to one chat: it supplies the options and the model in force,
 * and stores a choice first with the conversation and then as the remembered one.
 */
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { ModelSelector } from "../models/model-selector";
import { modelOptionsAtom, selectedChatModelAtom, useModel } from "./model-state";
import { showConversation } from "./state/conversation-entry";

/** The model of a conversation. New conversations begin with what was chosen last. */
export function ChatModelSelector({ conversationId, onChosen }: { conversationId: string; onChosen(): void }) {
  const store = useStore();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <ModelSelector
      conversation={`chat:${conversationId}`}
      models={useAtomValue(modelOptionsAtom)}
      model={useModel(conversationId)}
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      onChoose={async (model) => {
        // The host answers with the updated conversation, and showing that changes the model on
        // screen. If the call fails, neither the entry nor the remembered choice is touched.
        showConversation(
          store,
          await desktopAPI.composer.chat.updateModel(conversationId, model.modelId, model.channelId),
        );
        // Comes last, so that only a choice the host has accepted becomes the start for new
        // conversations.
        store.set(selectedChatModelAtom, model);
      }}
      onChosen={onChosen}
    />
  );
}
