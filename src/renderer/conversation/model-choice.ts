import type { Channel, ConversationMeta } from "@riziro/shared/messages";
import { usableChatModels } from "../shell/state/rules/usable-models";

export interface ModelChoice {
  channelId: string;
  modelId: string;
  label: string;
  channelName: string;
}

export function listModelChoices(channels: readonly Channel[]): ModelChoice[] {
  return channels.flatMap((channel) =>
    usableChatModels(channel).map(({ id, name }) => ({
      channelId: channel.id,
      modelId: id,
      label: name || id,
      channelName: channel.name,
    })),
  );
}

/** What the conversation was last held with, as long as that can be used; else the first usable model. */
export function chosenModel(
  choices: readonly ModelChoice[],
  conversation: Pick<ConversationMeta, "channelId" | "modelId"> | undefined,
): ModelChoice | undefined {
  const last = choices.find(
    ({ channelId, modelId }) => channelId === conversation?.channelId && modelId === conversation.modelId,
  );
  return last ?? choices[0];
}
