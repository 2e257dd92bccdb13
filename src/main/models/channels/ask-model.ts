/*
 * Puts one question to a channel's model by one of two routes: the subscription service with the
 * login's credentials, or a model opened from the channel itself.
 */
import type { SubscriptionServices } from "@riziro/agent-provider-pi";
import type { HttpClient } from "@riziro/desktop/network";
import { askOnce, openModel, type ChannelPorts, type OneShotQuestion } from "@riziro/model-client";
import { subscriptionOf } from "@riziro/shared/providers";
import type { Subscriptions } from "./subscriptions";

/** One short question to a channel's model, whether a key or a login opens it. Throws a sentence when no words come. */
export type AskModel = (channelId: string, modelId: string, question: OneShotQuestion) => Promise<string>;

interface AskModelParts {
  models: ChannelPorts;
  http: HttpClient;
  subscriptions: Subscriptions;
  services: SubscriptionServices;
}

export function createAskModel({ models, http, subscriptions, services }: AskModelParts): AskModel {
  return async (channelId, modelId, question) => {
    const channel = models.findChannel(channelId);
    // A channel that is unknown or disabled leaves this falsy too, so it takes the route through
    // openModel and no login is touched.
    const provider = channel?.enabled && subscriptionOf(channel);
    if (!provider) return askOnce(http, openModel(models, channelId, modelId), question);
    // Credentials are asked for anew with each question, and nothing here holds on to them.
    return services.ask({
      ...question,
      model: modelId,
      credentials: await subscriptions.credentialsOf(channelId, provider),
    });
  };
}
