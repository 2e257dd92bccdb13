import type { RunCredentials } from "@riziro/agent-core/contract";
import { resolveAgentEndpoint, resolveAgentTransport } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { RunChannel, RunChannels } from "./ports";

export type CredentialResolution =
  { ok: true; credentials: RunCredentials } | { ok: false; code: "api_key_decrypt_failed" };

/** What a runtime needs to reach the channel's models with the channel's own key. */
export async function resolveChannelRunCredentials(
  { keyOf, proxyAddress }: RunChannels,
  channel: RunChannel,
  runtime: AgentRuntime,
): Promise<CredentialResolution> {
  const { provider, apiProtocol } = channel;
  let apiKey: string;
  try {
    apiKey = keyOf(channel.id);
  } catch {
    return { ok: false, code: "api_key_decrypt_failed" };
  }
  const baseUrl = runEndpointOf(channel, runtime);
  return { ok: true, credentials: { provider, baseUrl, apiKey, apiProtocol, proxyUrl: await proxyAddress() } };
}

/** A channel may have an address of its own for Anthropic's protocol, the only one that Claude speaks. */
function runEndpointOf({ provider, baseUrl, agentBaseUrl, apiProtocol }: RunChannel, runtime: AgentRuntime): string {
  const speaksAnthropic =
    runtime === "claude" || resolveAgentTransport(provider, baseUrl, apiProtocol) === "anthropic-messages";
  return (speaksAnthropic && resolveAgentEndpoint(provider, baseUrl, agentBaseUrl)) || baseUrl;
}
