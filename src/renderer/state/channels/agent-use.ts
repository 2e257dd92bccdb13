import type { Channel } from "@riziro/shared/messages";
import { channelSupportsAgentRuntime, describeProvider, runtimesOfProvider } from "@riziro/shared/providers";
import { AGENT_RUNTIMES, type AgentRuntime } from "@riziro/shared/sessions";

type AgentFields = Pick<Channel, "provider" | "agentExperimentalEnabled"> & { agentRuntimes?: readonly AgentRuntime[] };

/** With some providers agents are an experiment, which the user switches on. */
export function experimentOf({ provider, agentExperimentalEnabled }: AgentFields): "on" | "off" | undefined {
  if (!describeProvider(provider)?.isExperiment) return undefined;
  return agentExperimentalEnabled ? "on" : "off";
}

/** The engines that are switched on for the channel, among those that its provider can serve. */
export function chosenRuntimes(channel: AgentFields): AgentRuntime[] {
  return runtimesOfProvider(channel.provider).filter((runtime) => channelSupportsAgentRuntime(channel, runtime));
}

/** The engines whose agents can really use the channel. */
export const servedRuntimes = (channel: AgentFields): AgentRuntime[] =>
  experimentOf(channel) === "off" ? [] : chosenRuntimes(channel);

/** Whether it may serve an engine for which older channels had to be chosen. */
export const isOpenTo = (
  runtime: AgentRuntime,
  { id, agentRuntimes }: Pick<Channel, "id" | "agentRuntimes">,
  chosenChannelIds: readonly string[],
): boolean =>
  !AGENT_RUNTIMES[runtime].needsChosenChannel || agentRuntimes !== undefined || chosenChannelIds.includes(id);

export function isChannelAgentUsable(channel: Channel): boolean {
  return channel.enabled && servedRuntimes(channel).length > 0;
}
