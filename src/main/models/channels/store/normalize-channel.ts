import {
  describeProvider,
  isDeepSeekAnthropicEndpoint,
  isOfficialDeepSeekAddress,
  normalizeAddress,
  normalizeOpenAiBaseUrl,
  PROVIDER_DIRECTORY,
  resolveAgentEndpoint,
  runtimesOfProvider,
  stripEndpointSuffix,
} from "@riziro/shared/providers";
import type { StoredChannel } from "./stored-channel";

/** The one form in which a channel is stored. Answers the very same record when it has that form already. */
export function normalizeChannel(channel: StoredChannel): StoredChannel {
  const next = { ...channel };
  const known = describeProvider(next.provider);
  if (known?.login === "chosen") {
    if (!next.baseUrl.trim()) next.baseUrl = known.baseUrl;
    if (next.credentialMode === "oauth") delete next.apiProtocol;
  } else {
    delete next.credentialMode;
    delete next.apiProtocol;
    delete next.agentExperimentalEnabled;
  }
  if (next.provider === "deepseek") separateDeepSeekAddresses(next);

  const ownAgentAddress = next.agentBaseUrl?.trim();
  const usualAgentAddress = resolveAgentEndpoint(next.provider, next.baseUrl);
  const isUsual = usualAgentAddress !== null && isSameAddress(ownAgentAddress ?? "", usualAgentAddress);
  if (ownAgentAddress && !isUsual) next.agentBaseUrl = ownAgentAddress;
  else delete next.agentBaseUrl;

  next.agentRuntimes ??= runtimesOfProvider(next.provider);
  return JSON.stringify(next) === JSON.stringify(channel) ? channel : next;
}

/** Chat and agents call DeepSeek under two addresses, where earlier versions stored one for both. */
function separateDeepSeekAddresses(channel: StoredChannel): void {
  const { baseUrl } = channel;
  const chatAddress = PROVIDER_DIRECTORY.deepseek.baseUrl;
  if (isOfficialDeepSeekAddress(baseUrl) && isDeepSeekAnthropicEndpoint(baseUrl)) {
    channel.agentBaseUrl ||= normalizeAddress(baseUrl);
    channel.baseUrl = chatAddress;
  } else if (
    !baseUrl.trim() ||
    isSameAddress(stripEndpointSuffix(normalizeOpenAiBaseUrl(baseUrl), "/v1"), chatAddress)
  ) {
    channel.baseUrl = chatAddress;
  }
}

export function isSameAddress(one: string, other: string): boolean {
  return normalizeAddress(one) === normalizeAddress(other);
}
