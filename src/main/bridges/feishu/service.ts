/** Feishu's open interface, as the app that stands for a bot. */
import { setTimeout as wait } from "node:timers/promises";
import { isRecord } from "@riziro/shared";
import { askService, type HttpClient, type HttpRequest } from "@riziro/desktop/network";
import { fetchMedia } from "../media";
import type { BotCredentials } from "../platform";
import { readRecord } from "../read-record";
import { PlatformRefusal } from "../speaking";

export interface FeishuPlace {
  http: HttpClient;
  address: string;
  isOurs(url: URL): boolean;
}

export interface FeishuRequest {
  method?: HttpRequest["method"];
  query?: Readonly<Record<string, string | number | undefined>>;
  body?: object;
}

/** An app of the international platform only exists there. */
export function homeOf({ address, isOurs }: FeishuPlace, { address: own = "" }: BotCredentials): string {
  // A blank or malformed address parses to null, and a foreign one fails `isOurs`. Both fall back
  // to the place's own address. Of an accepted one just the origin is used, without its path.
  const url = URL.parse(own);
  return url && isOurs(url) ? url.origin : address;
}

export type FeishuService = ReturnType<typeof createFeishuService>;

/** It says that it does not do what was asked, and by which number it calls the reason. */
export class FeishuRefusal extends PlatformRefusal {
  /**
   * `ask` decides by `code` whether to try again, while `said` keeps the platform's words without
   * the code.
   */
  constructor(
    readonly code: number,
    readonly said: string,
  ) {
    super(`${said || "未知错误"} (code: ${code})`);
  }
}

/**
 * Refusals after which `ask` drops the token it holds and tries again with a new one.
 */
const TOKEN_GONE = [99991661, 99991663, 99991664, 99991665, 99991668];
/**
 * Refusals after which `ask` waits before it tries again. `readAnswer` reports a status of 429 as
 * the first of them.
 */
const TOO_FAST = [99991400, 230020, 11232];
/**
 * Counts the first try too.
 */
const MOST_TRIES = 4;

/**
 * `ask` and `download` share one token, which lives as long as the service. Credentials are read
 * anew for each request, so changes to them take effect without a new service.
 */
export function createFeishuService(place: FeishuPlace, credentials: () => BotCredentials) {
  const { http, isOurs } = place;
  let token: { value: string; account: string; expiresAt: number } | undefined;

  async function currentToken(): Promise<string> {
    const now = credentials();
    // A token belongs to the account for which it was given. When the account changes, it is not
    // used any more, even if it has time left.
    if (token && token.account === now.account && Date.now() < token.expiresAt) return token.value;
    const { value, lifetime } = await requestToken(place, now);
    // Renewed five minutes before its end, but kept for at least one: a lifetime of 7200 gives
    // 6900 seconds, and one of 200 gives 60.
    token = { value, account: now.account, expiresAt: Date.now() + Math.max(60, lifetime - 300) * 1000 };
    return value;
  }

  async function askOnce(path: string, { method = "GET", query = {}, body }: FeishuRequest) {
    const value = await currentToken();
    const url = new URL(`${homeOf(place, credentials())}${path}`);
    for (const [name, given] of Object.entries(query)) {
      if (given !== undefined) url.searchParams.set(name, String(given));
    }
    const headers = { authorization: `Bearer ${value}`, "content-type": "application/json; charset=utf-8" };
    const request = { url: url.href, method, headers, ...(body && { body: JSON.stringify(body) }) };
    return readAnswer(await askService(http, request, [value]));
  }

  return {
    /** The whole answer. Rejects with a `FeishuRefusal` when it says no. */
    async ask(path: string, request: FeishuRequest = {}): Promise<Record<string, unknown>> {
      // Waits grow with the tries: 500, 1000 and 1500 ms. The fourth failure is thrown as it is.
      for (let tries = 1; ; tries++) {
        try {
          return await askOnce(path, request);
        } catch (error) {
          // Errors that are no refusal get 0, which stands in neither list, so they are thrown at
          // once.
          const code = error instanceof FeishuRefusal ? error.code : 0;
          const isTokenGone = TOKEN_GONE.includes(code);
          if (tries === MOST_TRIES || !(isTokenGone || TOO_FAST.includes(code))) throw error;
          // Without this `currentToken` would give the same refused token again. No wait is needed
          // here.
          if (isTokenGone) token = undefined;
          else await wait(500 * tries);
        }
      }
    },
    async download(path: string): Promise<Uint8Array> {
      // Goes past the retries of `ask`: a failure reaches the caller at once.
      const url = `${homeOf(place, credentials())}${path}`;
      return fetchMedia(http, url, isOurs, { authorization: `Bearer ${await currentToken()}` });
    },
  };
}

/**
 * Keeps nothing. It takes the credentials as an argument, so they can be tried without touching
 * the token that a service holds.
 */
export async function requestToken(place: FeishuPlace, credentials: BotCredentials) {
  const { account, secret } = credentials;
  const request = {
    url: `${homeOf(place, credentials)}/open-apis/auth/v3/tenant_access_token/internal`,
    method: "POST",
    headers: { "content-type": "application/json; charset=utf-8" },
    body: JSON.stringify({ app_id: account, app_secret: secret }),
  } as const;
  const answer = readAnswer(await askService(place.http, request, [secret]));
  if (typeof answer.tenant_access_token !== "string") throw new Error("飞书没有给出访问令牌");
  return { value: answer.tenant_access_token, lifetime: Number(answer.expire ?? 7200) };
}

/** Refusals come with any status, and successes may lack a code. */
export function readAnswer({ status, text }: { status: number; text: string }): Record<string, unknown> {
  // The code comes from the answer, or else from the status: a record without a code at 200 gives
  // 0, and text that is no record at 404 gives 404.
  const answer = readRecord(text);
  if (status >= 500 && !answer) throw new Error(`HTTP ${status}`);
  const code = Number(answer?.code ?? (status >= 200 && status < 300 && answer ? 0 : status));
  // Status 429 is renamed to a code that `ask` knows, whatever code the body has, so that it leads
  // to a wait.
  if (code !== 0)
    throw new FeishuRefusal(status === 429 ? TOO_FAST[0]! : code, String(answer?.msg ?? `HTTP ${status}`));
  // Without a record the code was the HTTP status and has been thrown above, so a record is there.
  return answer!;
}

/** What most answers carry. */
export const dataOf = (answer: Record<string, unknown>): Record<string, unknown> =>
  isRecord(answer.data) ? answer.data : {};
