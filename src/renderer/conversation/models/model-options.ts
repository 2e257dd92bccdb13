import type { Channel, ConversationMeta } from "@riziro/shared/messages";
import { PROVIDER_CAPABILITIES, type ProviderId } from "@riziro/shared/providers";
import { usableChatModels } from "../../state/rules/usable-models";

export interface ModelBinding {
  channelId: string;
  modelId: string;
}

export interface ModelOption extends ModelBinding {
  channelName: string;
  modelName: string;
  provider: string;
  protocol: string;
}

/** Every model that a conversation can be held with, in the order of the settings. */
export function buildModelOptions(channels: readonly Channel[]): ModelOption[] {
  return channels.flatMap((channel) =>
    usableChatModels(channel).map(({ id, name }) => ({
      channelId: channel.id,
      channelName: channel.name,
      modelId: id,
      modelName: name || id,
      provider: channel.provider,
      protocol: PROVIDER_CAPABILITIES[channel.provider as ProviderId].chatProtocol,
    })),
  );
}

export const isSameModel = (one: Partial<ModelBinding> | null | undefined, other: ModelBinding) =>
  one?.channelId === other.channelId && one.modelId === other.modelId;

/**
 * A conversation keeps its model. When that can no longer be used there is none: nobody but the user decides that
 * what was said goes to another provider. A new one takes what was chosen last, or the first.
 */
export function boundModel(
  options: readonly ModelOption[],
  conversation: Pick<ConversationMeta, "channelId" | "modelId"> | undefined,
  lastChosen: ModelBinding | null,
): ModelOption | undefined {
  if (conversation?.channelId && conversation.modelId) return options.find((each) => isSameModel(conversation, each));
  return options.find((each) => isSameModel(lastChosen, each)) ?? options[0];
}
