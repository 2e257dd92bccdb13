/*
 * Works out which runtime, channel and model a session's next turn would use, and whether they can
 * serve it. bindingAtomOf takes them from the session's record or from the defaults and has
 * agentModelBindingStatus check them against the channels. useBinding subscribes a component to
 * the result.
 */
import type { Channel } from "@riziro/shared/messages";
import { isOpenTo, servedRuntimes } from "@riziro/shared/providers";
import { normalizeAgentRuntime, type AgentRuntime } from "@riziro/shared/sessions";
import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { agentDefaultsAtom, agentStateOf } from "../../state/agents";
import { areChannelsUnreadableAtom, channelsAtom } from "../../state/channels/channel-list";
import { appSettingsAtom } from "../../state/settings/app-settings";

export type BindingStatus =
  "ok" | "unbound" | "channel_missing" | "channel_disabled" | "model_unavailable" | "channels_unreadable";

/** With what a session's next turn would run. */
interface AgentBinding {
  runtime: AgentRuntime;
  channelId?: string;
  modelId?: string;
}

/**
 * The first check that fails names the status, from the channel down to the model: a disabled
 * channel that also lacks the model is reported as channel_disabled.
 */
export function agentModelBindingStatus(
  channels: readonly Channel[],
  agentChannelIds: readonly string[],
  { runtime, channelId, modelId }: AgentBinding,
): BindingStatus {
  if (!channelId) return "unbound";
  const channel = channels.find(({ id }) => id === channelId);
  if (!channel) return "channel_missing";
  if (!channel.enabled) return "channel_disabled";
  const isAllowed = isOpenTo(runtime, channel, agentChannelIds);
  // A missing modelId equals no id, so a channel without a chosen model ends as model_unavailable.
  const hasModel = channel.models.some(({ id, enabled }) => enabled && id === modelId);
  return isAllowed && hasModel && servedRuntimes(channel).includes(runtime) ? "ok" : "model_unavailable";
}

/**
 * A session keeps its model: nobody but the person decides that what was said goes to another provider. One that has
 * none yet takes the default. There is no status while the channels are being read.
 */
export const bindingAtomOf = (sessionId: string) =>
  atom((get): AgentBinding & { status?: BindingStatus } => {
    const session = get(agentStateOf(sessionId).record);
    const runtime = normalizeAgentRuntime(session?.agentRuntime);
    // The defaults are read only for a session without a channel; a change to them does not reach
    // one that has its own.
    const defaults = session?.channelId ? undefined : get(agentDefaultsAtom);
    // The defaults bring their own runtime along. A session locked to another runtime therefore
    // refuses them, and without a channel of its own it becomes unbound.
    const binding =
      defaults && (defaults.runtime === runtime || !session?.agentRuntimeLocked)
        ? defaults
        : { runtime, channelId: session?.channelId ?? undefined, modelId: session?.modelId ?? undefined };
    const channels = get(channelsAtom);
    const { agentChannelIds = [] } = get(appSettingsAtom);
    if (channels) return { ...binding, status: agentModelBindingStatus(channels, agentChannelIds, binding) };
    return get(areChannelsUnreadableAtom) ? { ...binding, status: "channels_unreadable" } : binding;
  });

/**
 * bindingAtomOf makes a new atom at each call, so without useMemo each render would subscribe to a
 * different one.
 */
export const useBinding = (sessionId: string) => useAtomValue(useMemo(() => bindingAtomOf(sessionId), [sessionId]));
