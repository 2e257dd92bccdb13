/** Which protocol a channel speaks: its provider's own, unless the address that was typed names another one. */
import {
  describeProvider,
  isDeepSeekAnthropicEndpoint,
  isOfficialDeepSeekAddress,
  normalizeOllamaRoot,
  PROVIDER_DIRECTORY,
  type ProviderId,
} from "../providers";
import { appendPath, normalizeAddress, pathEndsWith, splitAddress } from "../providers/address";
import { isDashScopeAddress } from "../providers/service-habits";
import { PROTOCOLS, type ProtocolName, type WireProtocol } from "./table";

/** The API format that an xAI channel was set to. */
export type ChannelApiProtocol = "responses" | "chat-completions";

const hostOf = (address: string) => splitAddress(address).host;

/** Makers with a protocol of their own also serve OpenAI's, under addresses that say so. */
function detectEndpointProtocol(baseUrl: string): WireProtocol {
  if (["/openai", "/chat/completions"].some((suffix) => pathEndsWith(baseUrl, suffix))) return "openai-completions";
  const host = hostOf(baseUrl);
  if (host === "api.mistral.ai") return "mistral-conversations";
  const names = Object.keys(PROTOCOLS) as ProtocolName[];
  const atHome = names.find((name) => {
    const { home } = PROTOCOLS[name];
    return home && hostOf(PROVIDER_DIRECTORY[home.provider].baseUrl) === host;
  });
  return atHome ?? "openai-completions";
}

/** Ollama speaks Anthropic's protocol at the root of the service; "/v1" names its OpenAI-compatible side. */
function isOllamaNativeEndpoint(baseUrl: string): boolean {
  return !["/v1", "/chat/completions"].some((suffix) => pathEndsWith(baseUrl, suffix));
}

/** What everybody else speaks where agents may speak their library's own. */
const withoutAgents = (spoken: WireProtocol): ProtocolName =>
  spoken === "mistral-conversations" ? "openai-completions" : spoken;

/** What agents speak on a channel, if their engine can. */
export function resolveProviderProtocol(
  provider: string,
  baseUrl: string | null = "",
  apiProtocol?: ChannelApiProtocol | null,
): WireProtocol {
  const address = baseUrl?.trim() ?? "";
  const native = describeProvider(provider)?.protocol ?? "openai-completions";
  if (describeProvider(provider)?.hasApiChoice)
    return apiProtocol === "chat-completions" ? "openai-completions" : native;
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

interface ChatProtocol {
  protocol: ProtocolName;
  /** The provider whose habits it follows. */
  provider: string;
}

export function chatProtocolOf(
  provider: ProviderId,
  baseUrl: string,
  apiProtocol: ChannelApiProtocol | undefined,
): ChatProtocol {
  const { protocol: native, chatProtocol } = PROVIDER_DIRECTORY[provider];
  if (provider === "deepseek" && isDeepSeekAnthropicEndpoint(baseUrl)) return { protocol: native, provider };
  if (chatProtocol) return { protocol: chatProtocol, provider };
  const protocol = withoutAgents(resolveProviderProtocol(provider, baseUrl, apiProtocol));
  if (native !== "openai-completions") return { protocol, provider };
  const isQwen = protocol === native && isDashScopeAddress(baseUrl);
  return { protocol, provider: isQwen ? "qwen" : (PROTOCOLS[protocol].home?.provider ?? provider) };
}

/** What it speaks in Chat, at its usual address. */
export function familyOfProvider(provider: string): string | undefined {
  const { protocol, chatProtocol = protocol } = describeProvider(provider) ?? {};
  return chatProtocol && PROTOCOLS[chatProtocol].family;
}

export const hasThinkingSwitch = ({ protocol, provider }: ChatProtocol, modelId: string): boolean =>
  PROTOCOLS[protocol].hasThinkingSwitch(provider, modelId);

/** Where the provider at an address lists its models; always on the host that the address names. */
export function resolveModelListUrl(provider: string, baseUrl: string): string {
  const address = normalizeAddress(baseUrl);
  if (!address) return "";
  if (provider === "ollama") return appendPath(normalizeOllamaRoot(address), "/api/tags");
  const known = describeProvider(provider)?.modelListUrl;
  if (known && splitAddress(known).origin === splitAddress(address).origin) return known;
  return PROTOCOLS[withoutAgents(resolveProviderProtocol(provider, address))].modelListUrl(address, provider);
}
