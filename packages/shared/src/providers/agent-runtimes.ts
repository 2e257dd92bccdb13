import type { AgentRuntime } from "./agent-runtime";
import { AGENT_COMPATIBLE_PROVIDERS, isProviderId, PROVIDER_CAPABILITIES } from "./capabilities";
import { subscriptionOf } from "./credentials";

interface ChannelEngines {
  readonly provider: string;
  readonly agentRuntimes?: readonly AgentRuntime[];
}

/** The engines that a channel serves until the person chooses some. */
export function defaultAgentRuntimes({ provider }: ChannelEngines): AgentRuntime[] {
  if (!isProviderId(provider)) return [];
  const { supportsClaude, supportsPi } = PROVIDER_CAPABILITIES[provider];
  return [...(supportsClaude ? (["claude"] as const) : []), ...(supportsPi ? (["pi"] as const) : [])];
}

export function channelSupportsAgentRuntime(channel: ChannelEngines, runtime: AgentRuntime): boolean {
  return (channel.agentRuntimes ?? defaultAgentRuntimes(channel)).includes(runtime);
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
): boolean =>
  isProviderId(channel.provider) && PROVIDER_CAPABILITIES[channel.provider].chatPath !== "" && !subscriptionOf(channel);

/** Whether a channel speaks the protocol that both engines know. */
export function isAgentCapableChannel({ provider }: ChannelEngines): boolean {
  return AGENT_COMPATIBLE_PROVIDERS.has(provider);
}
