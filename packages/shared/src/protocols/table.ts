/** The protocols in which models are asked: what pages and host need to know of each. */
import {
  normalizeOpenAiBaseUrl,
  resolveChatCompletionsUrl,
  resolveGeminiRoot,
  resolveMessagesEndpoint,
  resolveResponsesUrl,
  type ProviderId,
} from "../providers";
import { appendPath, stripEndpointSuffix } from "../providers/address";
import { modelName } from "../models";
import { hasQwenSwitch, resolveAnthropicThinkingPolicy } from "../reasoning";

export type ProtocolName = "anthropic-messages" | "openai-completions" | "openai-responses" | "google-generative-ai";

/** The last one only an agent's library speaks, and it is only ever found out from an address. */
export type WireProtocol = ProtocolName | "mistral-conversations";

/** How it is spoken stands with its adapter, in the host's table of the same names. */
interface Protocol {
  /** Beside the names of models. */
  readonly family: string;
  /** At this provider's address it is spoken whatever a channel calls its provider, and whoever types it is told so. */
  readonly home?: { readonly provider: ProviderId; readonly note: string };
  /** Where Chat asks; "{model}" stands for the model's id. */
  chatUrl(baseUrl: string, provider: string): string;
  modelListUrl(baseUrl: string, provider: string): string;
  /** Whether Chat can ask the model to think or not to. All others decide for themselves. */
  hasThinkingSwitch(provider: string, modelId: string): boolean;
}

export const PROTOCOLS: Readonly<Record<ProtocolName, Protocol>> = {
  "anthropic-messages": {
    family: "anthropic",
    home: { provider: "anthropic", note: "官方 Anthropic 端点，按 Messages 协议请求" },
    chatUrl: (baseUrl) => resolveMessagesEndpoint(baseUrl),
    modelListUrl: (baseUrl) =>
      appendPath(stripEndpointSuffix(resolveMessagesEndpoint(baseUrl), "/messages"), "/models"),
    hasThinkingSwitch: (provider, modelId) => resolveAnthropicThinkingPolicy(provider, modelId).mode !== "none",
  },
  "openai-completions": {
    family: "openai",
    chatUrl: resolveChatCompletionsUrl,
    modelListUrl: (baseUrl, provider) =>
      appendPath(normalizeOpenAiBaseUrl(resolveChatCompletionsUrl(baseUrl, provider)), "/models"),
    hasThinkingSwitch: (provider, modelId) => hasQwenSwitch(provider, "", modelId),
  },
  "openai-responses": {
    family: "openai",
    chatUrl: resolveResponsesUrl,
    modelListUrl: (baseUrl) => appendPath(normalizeOpenAiBaseUrl(baseUrl), "/models"),
    hasThinkingSwitch: (_provider, modelId) => /^(?:grok-|gpt-6-astra$)/.test(modelName(modelId)),
  },
  "google-generative-ai": {
    family: "google",
    home: { provider: "google", note: "官方 Gemini 端点，按原生协议请求" },
    chatUrl: (baseUrl) => `${resolveGeminiRoot(baseUrl)}/v1beta/models/{model}:streamGenerateContent?alt=sse`,
    modelListUrl: (baseUrl) => `${resolveGeminiRoot(baseUrl)}/v1beta/models`,
    hasThinkingSwitch: () => true,
  },
};
