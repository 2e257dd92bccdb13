import type { Channel, ConversationMeta } from "@riziro/shared/messages";
import { PROTOCOLS } from "@riziro/shared/protocols";
import { isProviderId, PROVIDER_DIRECTORY, type ProviderId, servedRuntimes } from "@riziro/shared/providers";
import { agentRuntimeLabel, type AgentRuntime } from "@riziro/shared/sessions";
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
  /** The team account gives it. */
  isOfficial: boolean;
  /** By which the account counts the credits that it uses. */
  multiplier?: number | undefined;
  /** Why the engine that was asked for cannot use it. */
  runtimeUnavailableReason?: string;
}

function familyOf(provider: ProviderId): string {
  const { protocol, chatProtocol = protocol } = PROVIDER_DIRECTORY[provider];
  return PROTOCOLS[chatProtocol].family;
}

/**
 * In the order of the settings: every model that a conversation can be held with, or, given an engine, every enabled
 * model. Those that the engine cannot use stay in the list, so that nobody wonders where they went.
 */
export function buildModelOptions(channels: readonly Channel[], runtime?: AgentRuntime): ModelOption[] {
  return channels.flatMap((channel) => {
    const { provider } = channel;
    if (!channel.enabled || !isProviderId(provider)) return [];
    const models = runtime ? channel.models.filter(({ enabled }) => enabled) : usableChatModels(channel);
    return models.map(({ id, name, multiplier }) => ({
      channelId: channel.id,
      channelName: channel.name,
      modelId: id,
      modelName: name || id,
      provider,
      protocol: familyOf(provider),
      isOfficial: channel.serverManaged === true,
      multiplier,
      runtimeUnavailableReason: runtime && whyNotFor(runtime, channel),
    }));
  });
}

/**
 * The account may offer one model through several channels, and finds the way itself: the person sees it once. The one
 * that they use stays, and one that can be used comes before one that cannot.
 */
export function mergeOfficialModels(
  models: readonly ModelOption[],
  chosen: ModelOption | undefined,
): readonly (ModelOption & { channelCount: number })[] {
  const rank = (model: ModelOption) =>
    chosen && isSameModel(chosen, model) ? 2 : Number(!model.runtimeUnavailableReason);
  const twinsOf = (model: ModelOption) =>
    model.isOfficial ? models.filter((each) => each.isOfficial && each.modelId === model.modelId) : [model];
  return models.flatMap((model) => {
    const twins = twinsOf(model);
    const best = twins.reduce((first, each) => (rank(each) > rank(first) ? each : first));
    return best === model ? [{ ...model, channelCount: twins.length }] : [];
  });
}

function whyNotFor(runtime: AgentRuntime, channel: Channel): string | undefined {
  const served = servedRuntimes(channel);
  if (served.includes(runtime)) return undefined;
  return served.length > 0 ? `仅支持 ${served.map(agentRuntimeLabel).join("、")} 引擎` : "该渠道没有开启 Agent 对话";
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
