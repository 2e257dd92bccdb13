import { normalizeAddress } from "./address";
import {
  isDeepSeekAnthropicEndpoint,
  isDefaultDeepSeekAgentAddress,
  isOfficialDeepSeekAddress,
} from "./deepseek-addresses";
import { describeProvider, PROVIDER_DIRECTORY } from "./directory";
import { normalizeOllamaRoot } from "./request-addresses";

function resolveDeepSeekAgentEndpoint(chatAddress: string, ownAddress: string): string {
  if (ownAddress && !isDefaultDeepSeekAgentAddress(ownAddress)) return ownAddress;
  if (isDeepSeekAnthropicEndpoint(chatAddress)) return chatAddress;
  if (chatAddress && !isOfficialDeepSeekAddress(chatAddress)) return chatAddress;
  return PROVIDER_DIRECTORY.deepseek.agentBaseUrl!;
}

/**
 * The address that agents use for Anthropic's protocol on a channel, or null when it has none. Whoever sends Chat to
 * another address than the provider's means it for agents too, unless they typed one for agents.
 */
export function resolveAgentEndpoint(
  provider: string,
  baseUrl?: string | null,
  agentBaseUrl?: string | null,
): string | null {
  const chatAddress = normalizeAddress(baseUrl ?? "");
  const ownAddress = agentBaseUrl?.trim() ?? "";
  if (provider === "deepseek") return resolveDeepSeekAgentEndpoint(chatAddress, ownAddress);
  if (ownAddress) return ownAddress;
  if (provider === "ollama") return normalizeOllamaRoot(chatAddress) || null;
  const known = describeProvider(provider);
  if (provider === "anthropic-compatible" || known?.agentsShareBaseUrl) return chatAddress || null;
  if (!known?.agentBaseUrl) return null;
  return chatAddress && chatAddress !== normalizeAddress(known.baseUrl) ? chatAddress : known.agentBaseUrl;
}
