import { pathEndsWith, splitAddress } from "./address";
import { isProviderId, PROVIDER_CAPABILITIES, type WireProtocol } from "./capabilities";
import { isDeepSeekAnthropicEndpoint, isOfficialDeepSeekAddress } from "./deepseek-addresses";

/** The API format that an xAI channel was set to. */
export type ChannelApiProtocol = "responses" | "chat-completions";

const PROTOCOLS_OF_HOSTS: Readonly<Record<string, WireProtocol>> = {
  "api.anthropic.com": "anthropic-messages",
  "generativelanguage.googleapis.com": "google-generative-ai",
  "api.mistral.ai": "mistral-conversations",
};

/** Makers with a protocol of their own also serve OpenAI's, under addresses that say so. */
function detectEndpointProtocol(baseUrl: string): WireProtocol {
  if (["/openai", "/chat/completions"].some((suffix) => pathEndsWith(baseUrl, suffix))) return "openai-completions";
  const { host } = splitAddress(baseUrl);
  return Object.hasOwn(PROTOCOLS_OF_HOSTS, host) ? PROTOCOLS_OF_HOSTS[host]! : "openai-completions";
}

/** Ollama speaks Anthropic's protocol at the root of the service; "/v1" names its OpenAI-compatible side. */
export function isOllamaNativeEndpoint(baseUrl: string): boolean {
  return !["/v1", "/chat/completions"].some((suffix) => pathEndsWith(baseUrl, suffix));
}

/** The protocol that a channel speaks: some providers change it with the address that was typed. */
export function resolveProviderProtocol(
  provider: string,
  baseUrl: string | null = "",
  apiProtocol?: ChannelApiProtocol | null,
): WireProtocol {
  const address = baseUrl?.trim() ?? "";
  const native = isProviderId(provider) ? PROVIDER_CAPABILITIES[provider].nativeProtocol : "openai-completions";
  if (provider === "xai") return apiProtocol === "chat-completions" ? "openai-completions" : native;
  if (provider === "ollama") return isOllamaNativeEndpoint(address) ? native : "openai-completions";
  if (provider === "deepseek") {
    const official = !address || isOfficialDeepSeekAddress(address) || isDeepSeekAnthropicEndpoint(address);
    return official ? native : "openai-completions";
  }
  if ((provider === "custom" || provider === "openai") && pathEndsWith(address, "/responses")) {
    return "openai-responses";
  }
  return native === "openai-completions" ? detectEndpointProtocol(address) : native;
}

/** The protocol that an agent runtime speaks on a channel. */
export function resolveAgentTransport(
  provider?: string | null,
  baseUrl?: string | null,
  apiProtocol?: ChannelApiProtocol | null,
): WireProtocol {
  return provider ? resolveProviderProtocol(provider, baseUrl, apiProtocol) : "anthropic-messages";
}
