import {
  appendPath,
  describeAddressFault,
  normalizeAddress,
  pathEndsWith,
  splitAddress,
  stripEndpointSuffix,
} from "./address";

const CHAT_COMPLETIONS = "/chat/completions";

function withEndpoint(address: string, endpoint: string, version = ""): string {
  return pathEndsWith(address, endpoint) ? address : appendPath(address, version + endpoint);
}

/** The root of OpenAI's protocol at an address, which its clients put "/chat/completions" or "/responses" behind. */
export function normalizeOpenAiBaseUrl(address: string): string {
  return stripEndpointSuffix(stripEndpointSuffix(address, CHAT_COMPLETIONS), "/responses");
}

/** The root of Anthropic's protocol at an address, which its clients put "/v1/messages" behind. */
export function normalizeAnthropicBaseUrl(address: string): string {
  return stripEndpointSuffix(stripEndpointSuffix(address, "/messages"), "/v1");
}

/** Ollama's service without what may have been pasted behind it. */
export function normalizeOllamaRoot(address: string): string {
  return stripEndpointSuffix(stripEndpointSuffix(normalizeOpenAiBaseUrl(address), "/messages"), "/v1");
}

/** A program on the user's machine serves OpenAI's protocol under "/v1", also when only its port was typed. */
function completeLocalServiceBaseUrl(address: string): string {
  const { origin, path } = splitAddress(address);
  return origin && !path ? appendPath(address, "/v1") : normalizeOpenAiBaseUrl(address);
}

/** The same as its clients need it at a provider's address. A bare host means the same for agents as in Chat. */
export function openAiRootOf(provider: string, address: string): string {
  if (provider === "ollama") return `${normalizeOllamaRoot(address)}/v1`;
  return provider === "local" || provider === "custom"
    ? completeLocalServiceBaseUrl(address)
    : normalizeOpenAiBaseUrl(address);
}

/** The root of a Gemini service, whatever of a request's address was pasted behind it. */
export function resolveGeminiRoot(address: string): string {
  const { origin, path } = splitAddress(address);
  return (origin + path).replace(/\/v1(?:alpha|beta)?(?:\/(?:models|openai)(?:\/.*)?)?$/i, "");
}

/** Where Chat sends requests in OpenAI's protocol; empty without an address. */
export function resolveChatCompletionsUrl(baseUrl: string, provider = "openai"): string {
  const address = normalizeAddress(baseUrl);
  if (!address || pathEndsWith(address, CHAT_COMPLETIONS)) return address;
  if (provider === "ollama") return appendPath(normalizeOllamaRoot(address), `/v1${CHAT_COMPLETIONS}`);
  if (provider === "local") return appendPath(completeLocalServiceBaseUrl(address), CHAT_COMPLETIONS);
  if (provider === "custom") {
    const { path } = splitAddress(address);
    if (!path) return appendPath(address, `/v1${CHAT_COMPLETIONS}`);
    // Any other path is a complete address of its own.
    return /\/v\d+$/i.test(path) ? appendPath(address, CHAT_COMPLETIONS) : address;
  }
  return appendPath(address, CHAT_COMPLETIONS);
}

/** Where requests go in OpenAI's newer protocol. */
export function resolveResponsesUrl(baseUrl: string): string {
  const address = normalizeAddress(baseUrl);
  return address && withEndpoint(stripEndpointSuffix(address, CHAT_COMPLETIONS), "/responses");
}

/**
 * Where requests go in Anthropic's protocol. An agent's client forms the address itself from its root, so for agents
 * an address that has no such root is refused, with a message for the person who typed it.
 */
export function resolveMessagesEndpoint(baseUrl: string, mode: "chat" | "agent" = "chat"): string {
  const address = normalizeAddress(baseUrl);
  if (!address) return "";
  if (mode === "agent") {
    const fault = describeAddressFault(address);
    if (fault) throw new Error(fault);
    if (splitAddress(address).rest) throw new Error("Agent 端点不能带查询参数");
    if (normalizeOpenAiBaseUrl(address) !== address) {
      throw new Error("这是 OpenAI 协议的请求端点，Agent 需要 Anthropic 协议的地址");
    }
    return appendPath(normalizeAnthropicBaseUrl(address), "/v1/messages");
  }
  return withEndpoint(address, "/messages", pathEndsWith(address, "/v1") ? "" : "/v1");
}

/** Where a Gemini model answers; Chat streams. */
export function resolveGeminiUrl(
  baseUrl: string,
  modelId: string,
  method: "generateContent" | "streamGenerateContent?alt=sse",
): string {
  const root = resolveGeminiRoot(baseUrl);
  return root && `${root}/v1beta/models/${encodeURIComponent(modelId.replace(/^models\//, ""))}:${method}`;
}

/** Gemini takes the key as a part of the address. Only for the request itself: other addresses are shown and logged. */
export function withGeminiKey(url: string, key: string): string {
  return `${url}${url.includes("?") ? "&" : "?"}key=${encodeURIComponent(key.trim())}`;
}
