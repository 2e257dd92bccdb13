import type { Channel, ChannelModel } from "@riziro/shared/messages";
import { isProviderId, PROVIDER_CAPABILITIES } from "@riziro/shared/providers";

/** The models with which a conversation can be held through this channel. A channel without any is not usable. */
export function usableChatModels({ enabled, provider, models }: Channel): readonly ChannelModel[] {
  const servesChat = isProviderId(provider) && PROVIDER_CAPABILITIES[provider].chatPath !== "";
  return enabled && servesChat ? models.filter((model) => model.enabled) : [];
}
