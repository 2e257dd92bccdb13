import type { Channel, ChannelModel } from "@riziro/shared/messages";
import { channelServesChat } from "@riziro/shared/providers";

/** The models with which a conversation can be held through this channel. A channel without any is not usable. */
export const usableChatModels = (channel: Channel): readonly ChannelModel[] =>
  channel.enabled && channelServesChat(channel) ? channel.models.filter((model) => model.enabled) : [];
