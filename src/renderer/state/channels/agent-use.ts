import type { Channel } from "@riziro/shared/messages";
import { channelSupportsAgentRuntime, isProviderId, PROVIDER_CAPABILITIES } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";

type AgentFields = Pick<Channel, "provider" | "agentExperimentalEnabled"> & { agentRuntimes?: readonly AgentRuntime[] };

/** How far a channel serves agents of the engine "pi". With xAI that is an experiment, which the user switches on. */
type PiStatus = "active" | "experimental-active" | "experimental-inactive";

export function piStatusOf({ provider, agentExperimentalEnabled }: AgentFields): PiStatus {
  if (provider !== "xai") return "active";
  return agentExperimentalEnabled ? "experimental-active" : "experimental-inactive";
}

/** The engines that the provider can serve at all. */
export function offeredRuntimes(provider: string): AgentRuntime[] {
  if (!isProviderId(provider)) return [];
  const { supportsClaude, supportsPi } = PROVIDER_CAPABILITIES[provider];
  const offered = { claude: supportsClaude, pi: supportsPi };
  return (["claude", "pi"] as const).filter((runtime) => offered[runtime]);
}

/** The engines whose agents can really use the channel. */
export function servedRuntimes(channel: AgentFields): AgentRuntime[] {
  return offeredRuntimes(channel.provider).filter(
    (runtime) =>
      channelSupportsAgentRuntime(channel, runtime) &&
      (runtime !== "pi" || piStatusOf(channel) !== "experimental-inactive"),
  );
}

export function isChannelAgentUsable(channel: Channel): boolean {
  return channel.enabled && servedRuntimes(channel).length > 0;
}
