import { AGENT_RUNTIME_IDS, AGENT_RUNTIMES, type AgentRuntime } from "../sessions/agent-runtimes";
import { subscriptionOf } from "./credentials";
import { describeProvider, isProviderId } from "./directory";

interface ChannelEngines {
  readonly provider: string;
  readonly agentRuntimes?: readonly AgentRuntime[];
}

/** The engines that a provider can serve at all. Its channels serve them until the person chooses some. */
export function runtimesOfProvider(provider: string): AgentRuntime[] {
  const protocol = describeProvider(provider)?.protocol;
  return AGENT_RUNTIME_IDS.filter((id) => protocol && AGENT_RUNTIMES[id].protocols.includes(protocol));
}

export function channelSupportsAgentRuntime(channel: ChannelEngines, runtime: AgentRuntime): boolean {
  return (channel.agentRuntimes ?? runtimesOfProvider(channel.provider)).includes(runtime);
}

/** What the person has switched on for agents of this engine; undefined when the channel itself cannot be used. */
export function usableModels<Model extends { readonly enabled: boolean }>(
  channel: (ChannelEngines & { readonly enabled: boolean; readonly models: readonly Model[] }) | undefined,
  runtime: AgentRuntime,
): Model[] | undefined {
  const isUsable = channel?.enabled && channelSupportsAgentRuntime(channel, runtime);
  return isUsable ? channel.models.filter(({ enabled }) => enabled) : undefined;
}

/** Whether conversations without an agent can be held through it. */
export const channelServesChat = (
  channel: ChannelEngines & { readonly credentialMode?: string | undefined },
): boolean => isProviderId(channel.provider) && !subscriptionOf(channel);

/** Whether a channel can have an address of its own for agents: one of the protocol that every engine knows. */
export const hasAgentEndpoint = (provider: string): boolean =>
  describeProvider(provider)?.protocol === "anthropic-messages";
