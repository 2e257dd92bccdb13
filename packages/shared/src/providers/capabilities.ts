/** The protocols that providers speak. The last one is only ever found out from an address. */
export type WireProtocol =
  "anthropic-messages" | "openai-completions" | "openai-responses" | "google-generative-ai" | "mistral-conversations";

export interface ProviderCapability<Id extends string = string> {
  readonly provider: Id;
  readonly nativeProtocol: Exclude<WireProtocol, "mistral-conversations">;
  readonly isAnthropicProtocol: boolean;
  /** What Chat mode speaks, which may be another protocol than the one that agents speak. */
  readonly chatProtocol: "anthropic" | "openai" | "google";
  /** What Chat mode puts behind the base URL; `{model}` stands for the model's id. */
  readonly chatPath: string;
  /** Where the names of models come from: the provider, the person, or a list that comes with a subscription's login. */
  readonly catalogKind: "vendor-api" | "manual" | "oauth-builtin";
  readonly protocolVariesByEndpoint: boolean;
}

function cap<const Id extends string>(
  provider: Id,
  nativeProtocol: ProviderCapability["nativeProtocol"],
  chatPath: string,
  catalogKind: ProviderCapability["catalogKind"],
  overrides: Partial<Omit<ProviderCapability, "provider">> = {},
): ProviderCapability<Id> {
  const isAnthropicProtocol = nativeProtocol === "anthropic-messages";
  const chatProtocol = chatPath.includes("messages") ? "anthropic" : "openai";
  return {
    provider,
    nativeProtocol,
    isAnthropicProtocol,
    chatProtocol: nativeProtocol === "google-generative-ai" ? "google" : chatProtocol,
    chatPath,
    catalogKind,
    protocolVariesByEndpoint: false,
    ...overrides,
  };
}

/** A model on the person's own machine may first have to be loaded, and says nothing meanwhile. */
export const loadingTimeMs = (provider: string): number | undefined =>
  provider === "ollama" || provider === "local" ? 600_000 : undefined;

const GEMINI_CHAT_PATH = "/v1beta/models/{model}:streamGenerateContent?alt=sse";

const rows = [
  cap("anthropic", "anthropic-messages", "/v1/messages", "vendor-api"),
  cap("anthropic-compatible", "anthropic-messages", "/v1/messages", "manual"),
  cap("openai", "openai-completions", "/chat/completions", "vendor-api"),
  cap("openai-responses", "openai-responses", "/responses", "vendor-api"),
  cap("deepseek", "anthropic-messages", "/chat/completions", "vendor-api", { protocolVariesByEndpoint: true }),
  cap("google", "google-generative-ai", GEMINI_CHAT_PATH, "vendor-api"),
  cap("kimi-api", "anthropic-messages", "/messages", "vendor-api"),
  cap("kimi-coding", "anthropic-messages", "/messages", "vendor-api"),
  cap("opencode-go-openai", "openai-completions", "/chat/completions", "vendor-api"),
  cap("zhipu", "openai-completions", "/chat/completions", "vendor-api"),
  cap("zhipu-coding", "anthropic-messages", "/messages", "vendor-api"),
  cap("zhipu-coding-team", "anthropic-messages", "/messages", "vendor-api"),
  cap("ark-coding-plan", "anthropic-messages", "/messages", "vendor-api"),
  cap("minimax", "anthropic-messages", "/v1/messages", "vendor-api"),
  cap("doubao", "openai-completions", "/chat/completions", "vendor-api"),
  cap("qwen", "openai-completions", "/chat/completions", "vendor-api"),
  cap("qwen-anthropic", "anthropic-messages", "/messages", "vendor-api"),
  cap("xiaomi", "anthropic-messages", "/v1/messages", "vendor-api"),
  cap("xiaomi-token-plan", "anthropic-messages", "/v1/messages", "vendor-api"),
  cap("openai-codex", "openai-responses", "", "oauth-builtin"),
  cap("xai", "openai-responses", "/responses", "vendor-api"),
  cap("ollama", "anthropic-messages", "/v1/chat/completions", "manual", { protocolVariesByEndpoint: true }),
  cap("local", "openai-completions", "/chat/completions", "vendor-api"),
  cap("custom", "openai-completions", "/chat/completions", "manual"),
];

export type ProviderId = (typeof rows)[number]["provider"];

/** What a channel's provider can do. Every provider that a channel may name has its row here. */
export const PROVIDER_CAPABILITIES = Object.fromEntries(rows.map((row) => [row.provider, row])) as Readonly<
  Record<ProviderId, ProviderCapability<ProviderId>>
>;

export const PROVIDER_IDS: readonly ProviderId[] = rows.map((row) => row.provider);

export function isProviderId(value: unknown): value is ProviderId {
  return typeof value === "string" && Object.hasOwn(PROVIDER_CAPABILITIES, value);
}
