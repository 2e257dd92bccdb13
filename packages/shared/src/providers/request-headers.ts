import { parseApiKeyCredentials } from "./credentials";
import { describeProvider } from "./directory";

/** Subscriptions for programmers ask who is calling. */
const NAMED_CLIENT_PROVIDERS = new Set(["kimi-coding", "zhipu-coding", "zhipu-coding-team", "xiaomi-token-plan"]);
const BEARER_ONLY_PROVIDERS = new Set([...NAMED_CLIENT_PROVIDERS, "minimax"]);

export function productUserAgent(productVersion: string): string {
  return `Riziro/${productVersion}`;
}

/** For requests that a library makes, which would give its own name. Ours carry the product's anyway. */
export function clientHeaders(provider: string, productVersion: string): Record<string, string> {
  return NAMED_CLIENT_PROVIDERS.has(provider) ? { "User-Agent": productUserAgent(productVersion) } : {};
}

/** What goes out as the key: a team's credential holds more than that, and a service at home may ask for none. */
export function sentKey(provider: string, storedKey: string): string {
  const key = storedKey.trim();
  if (provider === "zhipu-coding-team") {
    return (parseApiKeyCredentials(key)?.apiKey ?? key).replace(/^bearer\s+/i, "");
  }
  return key || (describeProvider(provider)?.keyOptional ? provider : "");
}

export function openAiRequestHeaders(provider: string, storedKey: string): Record<string, string> {
  return { Authorization: `Bearer ${sentKey(provider, storedKey)}`, "content-type": "application/json" };
}

export function anthropicRequestHeaders(provider: string, storedKey: string): Record<string, string> {
  return {
    ...openAiRequestHeaders(provider, storedKey),
    "anthropic-version": "2023-06-01",
    ...(!BEARER_ONLY_PROVIDERS.has(provider) && { "x-api-key": sentKey(provider, storedKey) }),
  };
}
