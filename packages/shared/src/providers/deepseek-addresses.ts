import { normalizeAddress, pathEndsWith, splitAddress } from "./address";
import { PROVIDER_DIRECTORY } from "./directory";

export function isOfficialDeepSeekAddress(address: string): boolean {
  return splitAddress(address).host === splitAddress(PROVIDER_DIRECTORY.deepseek.baseUrl).host;
}

/** DeepSeek and the gateways before it serve Anthropic's protocol under a path of its own. */
export function isDeepSeekAnthropicEndpoint(address: string): boolean {
  return ["/anthropic", "/anthropic/v1", "/messages"].some((suffix) => pathEndsWith(address, suffix));
}

/** Earlier versions stored the official address with every channel, also with those that go to a gateway. */
export function isDefaultDeepSeekAgentAddress(address: string): boolean {
  return normalizeAddress(address).toLowerCase() === PROVIDER_DIRECTORY.deepseek.agentBaseUrl;
}
