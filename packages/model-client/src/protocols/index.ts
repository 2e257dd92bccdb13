import {
  isDeepSeekAnthropicEndpoint,
  isProviderId,
  PROVIDER_CAPABILITIES,
  resolveProviderProtocol,
  type ChannelApiProtocol,
} from "@riziro/shared/providers";
import type { ProtocolAdapter } from "./adapter";
import { anthropicMessages } from "./anthropic-messages";
import { googleGenerativeAi } from "./google-generative-ai";
import { openAiCompletions } from "./openai-completions";
import { openAiResponses } from "./openai-responses";

export type * from "./adapter";

const nativeAdapters = {
  anthropic: anthropicMessages,
  openai: openAiCompletions,
  google: googleGenerativeAi,
} as const;

export interface ChosenProtocol {
  adapter: ProtocolAdapter;
  /** Whose habits the adapter follows. */
  provider: string;
}

/** What Chat speaks with a provider: its own protocol, unless the address names another one. */
export function chooseProtocol(
  provider: string,
  baseUrl: string,
  apiProtocol: ChannelApiProtocol | undefined,
): ChosenProtocol {
  if (!isProviderId(provider) || provider === "openai-codex") {
    throw new Error(`不支持的供应商: ${provider}。当前版本不支持该供应商，请更新到支持它的版本。`);
  }
  const spoken = resolveProviderProtocol(provider, baseUrl, apiProtocol);
  if (spoken === "openai-responses") return { adapter: openAiResponses, provider };
  const { nativeProtocol, chatProtocol } = PROVIDER_CAPABILITIES[provider];
  if (provider === "deepseek" && isDeepSeekAnthropicEndpoint(baseUrl)) return { adapter: anthropicMessages, provider };
  if (nativeProtocol === "openai-completions") {
    if (spoken === "anthropic-messages") return { adapter: anthropicMessages, provider: "anthropic" };
    if (spoken === "google-generative-ai") return { adapter: googleGenerativeAi, provider: "google" };
  }
  return { adapter: nativeAdapters[chatProtocol], provider };
}
