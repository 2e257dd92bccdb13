/*
 * Picks the runtime, channel and model that an agent starts with. The atom reads the saved
 * settings and the channel list and hands both to the resolver, so the default follows each change
 * of either. The resolver goes through the runtimes one by one and stops at the first that has an
 * enabled model to offer.
 */
import type { Channel } from "@riziro/shared/messages";
import { familyOfProvider } from "@riziro/shared/protocols";
import { isOpenTo, servedRuntimes } from "@riziro/shared/providers";
import { AGENT_RUNTIMES, RUNTIME_CHOICE, type AgentRuntime } from "@riziro/shared/sessions";
import { atom } from "jotai";
import { channelsAtom } from "../channels/channel-list";
import { appSettingsAtom } from "../settings/app-settings";

/**
 * A model id is not enough by itself, since two channels may offer the same one. The three values
 * belong together.
 */
interface AgentModelSelection {
  runtime: AgentRuntime;
  channelId: string;
  modelId: string;
}

/** The wanted model while it can run; else the first one that can, on the wanted runtime if any can run there. */
export function resolveAgentModelSelection(
  channels: readonly Channel[],
  wantedRuntime: AgentRuntime,
  chosenChannelIds: readonly string[],
  wanted?: { channelId?: string | null | undefined; modelId?: string | null | undefined },
): AgentModelSelection | undefined {
  // The set drops the second mention of the wanted runtime, which is therefore tried once, and
  // first.
  for (const runtime of new Set([wantedRuntime, ...RUNTIME_CHOICE])) {
    const { prefersFamily } = AGENT_RUNTIMES[runtime];
    const comesFirst = ({ provider }: Channel) =>
      Number(prefersFamily !== undefined && familyOfProvider(provider) === prefersFamily);
    // The filters make a new list, so sorting leaves the one in the atom alone. The sort is
    // stable: channels of equal rank keep their order.
    const choices = channels
      .filter((channel) => channel.enabled && servedRuntimes(channel).includes(runtime))
      .filter((channel) => isOpenTo(runtime, channel, chosenChannelIds))
      .sort((one, other) => comesFirst(other) - comesFirst(one))
      .flatMap(({ id, models }) =>
        models.filter(({ enabled }) => enabled).map((model) => ({ runtime, channelId: id, modelId: model.id })),
      );
    const kept = choices.find(
      ({ channelId, modelId }) => channelId === wanted?.channelId && modelId === wanted.modelId,
    );
    // The wanted runtime outweighs the wanted model: if it has other models to offer, the first of
    // those is taken and no further runtime is asked.
    if (choices.length > 0) return kept ?? choices[0];
  }
  return undefined;
}

/** What a new session begins with. Undefined while the channels are being read, and when none serves agents. */
export const agentDefaultsAtom = atom((get) => {
  const { agentRuntime, agentChannelIds = [], agentChannelId, agentModelId } = get(appSettingsAtom);
  // Where a runtime runs only on chosen channels, the default channel counts as chosen, even if
  // the list lacks it.
  const chosenChannelIds =
    AGENT_RUNTIMES[agentRuntime].needsChosenChannel && agentChannelId
      ? [...agentChannelIds, agentChannelId]
      : agentChannelIds;
  return resolveAgentModelSelection(get(channelsAtom) ?? [], agentRuntime, chosenChannelIds, {
    channelId: agentChannelId,
    modelId: agentModelId,
  });
});
