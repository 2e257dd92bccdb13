import { matchesModel, modelName } from "../models";
import {
  isDashScopeAddress,
  isDeepSeekAnthropicEndpoint,
  PROVIDER_CAPABILITIES,
  resolveProviderProtocol,
  type ChannelApiProtocol,
  type ProviderId,
  type WireProtocol,
} from "../providers";
import { resolveAnthropicThinkingPolicy } from "./anthropic-thinking";
import { QWEN_WITH_SWITCH } from "./model-families";

const NATIVE = {
  anthropic: "anthropic-messages",
  openai: "openai-completions",
  google: "google-generative-ai",
} as const;

export interface ChatProtocol {
  protocol: Exclude<WireProtocol, "mistral-conversations">;
  /** The provider whose habits it follows. */
  provider: string;
}

/** What Chat speaks with a provider: its own protocol, unless the address names another one. */
export function chatProtocolOf(
  provider: ProviderId,
  baseUrl: string,
  apiProtocol: ChannelApiProtocol | undefined,
): ChatProtocol {
  const spoken = resolveProviderProtocol(provider, baseUrl, apiProtocol);
  if (spoken === "openai-responses") return { protocol: spoken, provider };
  const { nativeProtocol, chatProtocol } = PROVIDER_CAPABILITIES[provider];
  if (provider === "deepseek" && isDeepSeekAnthropicEndpoint(baseUrl)) {
    return { protocol: "anthropic-messages", provider };
  }
  if (nativeProtocol === "openai-completions") {
    if (spoken === "anthropic-messages") return { protocol: spoken, provider: "anthropic" };
    if (spoken === "google-generative-ai") return { protocol: spoken, provider: "google" };
    if (isDashScopeAddress(baseUrl)) return { protocol: "openai-completions", provider: "qwen" };
  }
  return { protocol: NATIVE[chatProtocol], provider };
}

/** Whether Chat can ask the model to think or not to. All others decide for themselves. */
export function hasThinkingSwitch({ protocol, provider }: ChatProtocol, modelId: string): boolean {
  switch (protocol) {
    case "anthropic-messages":
      return resolveAnthropicThinkingPolicy(provider, modelId).mode !== "none";
    case "openai-responses":
      return provider === "xai" || modelId === "gpt-6-astra";
    case "google-generative-ai":
      return true;
    case "openai-completions":
      return hasQwenSwitch(provider, "", modelId);
  }
}

/** These models think until "enable_thinking" says no, and then answer only in streams. No other service knows it. */
export function hasQwenSwitch(provider: string, address: string, modelId: string): boolean {
  const isTheirMaker = provider === "qwen" || isDashScopeAddress(address);
  return isTheirMaker && matchesModel(QWEN_WITH_SWITCH, modelName(modelId));
}
