import type { WireProtocol } from "../protocols/table";
import { parseApiKeyCredentials } from "./credentials";
import { describeProvider } from "./directory";

interface Access {
  readonly provider: string;
  /** As it is stored. */
  readonly apiKey: string;
  /** The key is a pass of the team account. */
  readonly forceBearerAuth?: boolean | undefined;
}

export function productUserAgent(productVersion: string): string {
  return `Riziro/${productVersion}`;
}

/** What goes out as the key: some credentials hold more than that, and a service at home may ask for none. */
export function sentKey(provider: string, storedKey: string): string {
  const key = storedKey.trim();
  const { keyNamesOwner, keyOptional } = describeProvider(provider) ?? {};
  if (keyNamesOwner) return (parseApiKeyCredentials(key)?.apiKey ?? key).replace(/^bearer\s+/i, "");
  return key || (keyOptional ? provider : "");
}

/**
 * What goes with a request to a model, whoever makes it: a test in the settings would otherwise tell nothing of agents.
 * `productVersion` is for requests of a library, which names itself and the kind of its text; ours carry the product's
 * name anyway.
 */
export function requestHeaders(
  protocol: WireProtocol,
  { provider, apiKey, forceBearerAuth }: Access,
  productVersion = "",
): Record<string, string> {
  const { bearerOnly, asksWhoCalls } = describeProvider(provider) ?? {};
  const key = sentKey(provider, apiKey);
  return {
    // Libraries name the kind of their text themselves, and strict services refuse a second one.
    ...(!productVersion && { "content-type": "application/json" }),
    ...(asksWhoCalls && productVersion && { "user-agent": productUserAgent(productVersion) }),
    // Google's protocol has the key in the address.
    ...(protocol !== "google-generative-ai" && { authorization: `Bearer ${key}` }),
    ...(protocol === "anthropic-messages" && {
      "anthropic-version": "2023-06-01",
      ...(!bearerOnly && !forceBearerAuth && { "x-api-key": key }),
    }),
  };
}
