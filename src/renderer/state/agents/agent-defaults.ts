import type { Channel } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { atom } from "jotai";
import { servedRuntimes } from "../channels/agent-use";
import { channelsAtom } from "../channels/channel-list";
import { appSettingsAtom } from "../settings/app-settings";

export interface AgentModelSelection {
  runtime: AgentRuntime;
  channelId: string;
  modelId: string;
}

/** The wanted model while it can run; else the first one that can, on the wanted runtime if any can run there. */
export function resolveAgentModelSelection(
  channels: readonly Channel[],
  wantedRuntime: AgentRuntime,
  claudeChannelIds: readonly string[],
  wanted?: { channelId?: string | null | undefined; modelId?: string | null | undefined },
): AgentModelSelection | undefined {
  for (const runtime of [wantedRuntime, wantedRuntime === "pi" ? "claude" : "pi"] as const) {
    const comesFirst = ({ provider }: Channel) => Number(runtime === "pi" && provider.startsWith("openai"));
    const choices = channels
      .filter((channel) => channel.enabled && servedRuntimes(channel).includes(runtime))
      .filter(
        ({ id, agentRuntimes }) => runtime === "pi" || agentRuntimes !== undefined || claudeChannelIds.includes(id),
      )
      .sort((one, other) => comesFirst(other) - comesFirst(one))
      .flatMap(({ id, models }) =>
        models.filter(({ enabled }) => enabled).map((model) => ({ runtime, channelId: id, modelId: model.id })),
      );
    const kept = choices.find(
      ({ channelId, modelId }) => channelId === wanted?.channelId && modelId === wanted.modelId,
    );
    if (choices.length > 0) return kept ?? choices[0];
  }
  return undefined;
}

/** What a new session begins with. Undefined while the channels are being read, and when none serves agents. */
export const agentDefaultsAtom = atom((get) => {
  const { agentRuntime, agentChannelIds = [], agentChannelId, agentModelId } = get(appSettingsAtom);
  const claudeChannelIds =
    agentRuntime === "claude" && agentChannelId ? [...agentChannelIds, agentChannelId] : agentChannelIds;
  return resolveAgentModelSelection(get(channelsAtom) ?? [], agentRuntime, claudeChannelIds, {
    channelId: agentChannelId,
    modelId: agentModelId,
  });
});
