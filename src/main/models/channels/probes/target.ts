/** Where a test or a look at the models of a channel goes: what each engine, or Chat, would really call. */
import type { ChannelProbeInput } from "@riziro/shared/messages";
import {
  assertUsableChannelUrl,
  isDeepSeekAnthropicEndpoint,
  isProviderId,
  PROVIDER_CAPABILITIES,
  resolveAgentEndpoint,
  resolveMessagesEndpoint,
  resolveProviderProtocol,
  type WireProtocol,
} from "@riziro/shared/providers";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";

export type ProbeProtocol = Exclude<WireProtocol, "mistral-conversations">;

export interface ProbeTarget {
  /** Whose headers and model list are meant. */
  provider: string;
  protocol: ProbeProtocol;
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
  const { name, onlyProtocol } = runtime ? AGENT_RUNTIMES[runtime] : {};
  if (name && onlyProtocol && (provider === "xai" || provider === "openai-codex")) {
    throw new Error(refusals.withoutEngine(name));
  }
  const protocol = onlyProtocol ?? resolveProviderProtocol(provider, baseUrl, channel.apiProtocol);
  if (runtime && protocol === "anthropic-messages") {
    return agentTarget(channel, `未配置 ${onlyProtocol ? name : "Agent"} 端点`);
  }

  assertUsableChannelUrl(baseUrl);
  const chatTarget = (spoken: ProbeProtocol): ProbeTarget => ({ provider, protocol: spoken, baseUrl, mode: "chat" });
  if (provider === "deepseek") {
    // Agents use its Anthropic protocol under an address of their own; Chat does so only where the person typed it.
    return chatTarget(isDeepSeekAnthropicEndpoint(baseUrl) ? "anthropic-messages" : "openai-completions");
  }
  if (provider === "ollama") {
    return chatTarget(runtime ? "openai-completions" : "anthropic-messages");
  }
  if (!isProviderId(provider)) throw new Error(refusals.unsupported(provider));
  // Mistral's own protocol is asked like OpenAI's.
  return chatTarget(protocol === "mistral-conversations" ? "openai-completions" : protocol);
}

function agentTarget({ provider, baseUrl, agentBaseUrl }: ProbeChannel, whenNone: string): ProbeTarget {
  const endpoint = resolveAgentEndpoint(provider, baseUrl, agentBaseUrl);
  if (!endpoint) throw new Error(whenNone);
  resolveMessagesEndpoint(endpoint, "agent"); // refuses what no agent could use
  const speaksIt = isProviderId(provider) && PROVIDER_CAPABILITIES[provider].isAnthropicProtocol;
  return {
    provider: speaksIt ? provider : "anthropic-compatible",
    protocol: "anthropic-messages",
    baseUrl: endpoint,
    mode: "agent",
  };
}
