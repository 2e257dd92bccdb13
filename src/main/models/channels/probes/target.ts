/** Where a test or a look at the models of a channel goes: what each engine, or Chat, would really call. */
import type { ChannelProbeInput } from "@riziro/shared/messages";
import { chatProtocolOf, resolveProviderProtocol, type ProtocolName } from "@riziro/shared/protocols";
import {
  assertUsableChannelUrl,
  describeProvider,
  hasAgentEndpoint,
  isProviderId,
  resolveAgentEndpoint,
  resolveMessagesEndpoint,
} from "@riziro/shared/providers";
import { AGENT_RUNTIMES, onlyProtocolOf } from "@riziro/shared/sessions";

export interface ProbeTarget {
  /** Whose headers and model list are meant. */
  provider: string;
  protocol: ProtocolName;
  baseUrl: string;
  /** An agent's client forms the request's address itself, and more strictly. */
  mode: "chat" | "agent";
}

export type ProbeChannel = Pick<ChannelProbeInput, "provider" | "baseUrl" | "agentBaseUrl" | "apiProtocol" | "runtime">;

export interface TargetRefusals {
  withoutEngine(name: string): string;
  unsupported(provider: string): string;
}

/** Throws the sentence for the user when there is nothing that could be asked. */
export function resolveProbeTarget(channel: ProbeChannel, refusals: TargetRefusals): ProbeTarget {
  const { provider, baseUrl, runtime } = channel;
  const name = runtime && AGENT_RUNTIMES[runtime].name;
  const onlyProtocol = runtime && onlyProtocolOf(runtime);
  if (name && onlyProtocol && describeProvider(provider)?.login) {
    throw new Error(refusals.withoutEngine(name));
  }
  const protocol = onlyProtocol ?? resolveProviderProtocol(provider, baseUrl, channel.apiProtocol);
  if (runtime && protocol === "anthropic-messages") {
    return agentTarget(channel, `未配置 ${onlyProtocol ? name : "Agent"} 端点`);
  }

  assertUsableChannelUrl(baseUrl);
  if (!isProviderId(provider)) throw new Error(refusals.unsupported(provider));
  const spoken =
    provider === "ollama" && !runtime
      ? "anthropic-messages"
      : chatProtocolOf(provider, baseUrl, channel.apiProtocol).protocol;
  return { provider, protocol: spoken, baseUrl, mode: "chat" };
}

function agentTarget({ provider, baseUrl, agentBaseUrl }: ProbeChannel, whenNone: string): ProbeTarget {
  const endpoint = resolveAgentEndpoint(provider, baseUrl, agentBaseUrl);
  if (!endpoint) throw new Error(whenNone);
  resolveMessagesEndpoint(endpoint, "agent"); // refuses what no agent could use
  return {
    provider: hasAgentEndpoint(provider) ? provider : "anthropic-compatible",
    protocol: "anthropic-messages",
    baseUrl: endpoint,
    mode: "agent",
  };
}
