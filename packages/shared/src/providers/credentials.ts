import { describeProvider } from "./directory";

/** A key as some consoles hand it out, together with whom it belongs to. */
interface ApiKeyCredentials {
  readonly apiKey: string;
  readonly organization?: string;
  readonly project?: string;
}

/** What the login of a subscription gives. */
export interface OAuthCredentials {
  readonly access: string;
  readonly refresh: string;
  /** Milliseconds since 1970. */
  readonly expires: number;
  readonly accountId?: string;
}

const API_KEY_NAMES = ["apikey", "apitoken", "token", "authorization", "auth", "bearer"];
const ORGANIZATION_NAMES = ["bigmodelorganization", "organization", "org"];
const PROJECT_NAMES = ["bigmodelproject", "project"];

function parseObject(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null && !Array.isArray(value) ? { ...value } : null;
  } catch {
    return null;
  }
}

function parsePairs(text: string): [name: string, value: string][] {
  return text.split(/[;\r\n]+/).flatMap((piece) => {
    const [, name, value] = /^([^=]+)=(.*)$/s.exec(piece) ?? [];
    return name === undefined ? [] : [[name.trim(), value ?? ""]];
  });
}

/** Reads a credential that was pasted as JSON or as "name=value" pairs; null when there is no key in it. */
export function parseApiKeyCredentials(text: string): ApiKeyCredentials | null {
  const trimmed = text.trim();
  const pairs: [string, unknown][] = trimmed.startsWith("{")
    ? Object.entries(parseObject(trimmed) ?? {})
    : parsePairs(trimmed);
  const values = new Map<string, string>();
  for (const [name, value] of new Map(pairs)) {
    if (typeof value === "string" && value.trim()) {
      values.set(name.toLowerCase().replace(/[\s_.-]/g, ""), value.trim());
    }
  }
  const first = (names: string[]) => names.map((name) => values.get(name)).find((value) => value !== undefined);
  const apiKey = first(API_KEY_NAMES);
  if (!apiKey) return null;
  const organization = first(ORGANIZATION_NAMES);
  const project = first(PROJECT_NAMES);
  return { apiKey, ...(organization && { organization }), ...(project && { project }) };
}

export function parseOAuthCredentials(text: string): OAuthCredentials | null {
  const { access, refresh, expires, accountId } = parseObject(text) ?? {};
  if (typeof access !== "string" || typeof refresh !== "string" || typeof expires !== "number") return null;
  if (!access || !refresh) return null;
  return { access, refresh, expires, ...(typeof accountId === "string" && accountId && { accountId }) };
}

/** A shorter "key" is a stand-in such as "ollama", for a service that wants none, and may be an ordinary word of a text. */
const SHORTEST_KEY = 8;

/** A text from a provider with stars wherever it repeats the key. */
export function withoutKey(text: string, key: string): string {
  const keys = [key.trim(), parseApiKeyCredentials(key)?.apiKey ?? ""];
  const secrets = keys.filter((secret) => secret.length >= SHORTEST_KEY);
  return secrets
    .flatMap((secret) => [secret, encodeURIComponent(secret)])
    .reduce((result, secret) => result.replaceAll(secret, "***"), text);
}

export type SubscriptionProvider = "openai-codex" | "xai";

/** How every sentence ends that tells of a login which no longer works. */
export const SIGN_IN_AGAIN = "请重新登录";

/** Whose login a channel holds in the place of a key, if anybody's. */
export function subscriptionOf(channel: {
  provider: string;
  credentialMode?: string | undefined;
}): SubscriptionProvider | undefined {
  const login = describeProvider(channel.provider)?.login;
  const isUsed = login === "always" || (login === "chosen" && channel.credentialMode === "oauth");
  return isUsed ? (channel.provider as SubscriptionProvider) : undefined;
}
