/*
 * Works out which model a conversation uses from three sources: the options built from the
 * channels, the conversation's entry and the model chosen last. There is one way to ask for code
 * that holds the store and one for components, and both pass the same three to boundModel. The
 * thinking switch builds on the component one.
 */
import { chatProtocolOf, hasThinkingSwitch } from "@riziro/shared/protocols";
import { isProviderId } from "@riziro/shared/providers";
import { atom, useAtomValue } from "jotai";
import { channelsAtom } from "../../state/channels/channel-list";
import { remembered } from "../../lib/remembered";
import type { Store } from "../../state";
import { conversationIn, useConversation } from "./state/conversation-entry";
import { boundModel, buildModelOptions, type ModelBinding, type ModelOption } from "../models/model-options";

/**
 * Until the channels are loaded the list is empty, and it is rebuilt when they change.
 */
export const modelOptionsAtom = atom((get) => buildModelOptions(get(channelsAtom) ?? []));
export const selectedChatModelAtom = remembered<ModelBinding | null>("riziro-chat-model", null);
export const thinkingEnabledAtom = remembered("riziro-chat-thinking", false);

/**
 * Reads the values of this moment without subscribing. It has to take the same inputs as useModel,
 * or the model sent to could differ from the one shown.
 */
export function modelOf(store: Store, conversationId: string): ModelOption | undefined {
  const conversation = conversationIn(store, conversationId);
  return boundModel(store.get(modelOptionsAtom), conversation, store.get(selectedChatModelAtom));
}

/** Whether the conversation's model thinks when it is asked to, and only then. */
export function useHasThinkingSwitch(conversationId: string): boolean {
  const model = useModel(conversationId);
  const channel = useAtomValue(channelsAtom)?.find(({ id }) => id === model?.channelId);
  // While the model, its channel or a known provider is missing, the switch counts as present, so
  // the button stays usable until something definite says otherwise.
  if (!model || !channel || !isProviderId(channel.provider)) return true;
  return hasThinkingSwitch(chatProtocolOf(channel.provider, channel.baseUrl, channel.apiProtocol), model.modelId);
}

export function useModel(conversationId: string): ModelOption | undefined {
  return boundModel(
    useAtomValue(modelOptionsAtom),
    useConversation(conversationId),
    useAtomValue(selectedChatModelAtom),
  );
}
