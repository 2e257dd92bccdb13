/** Feishu's open interface, as the app that stands for a bot. */
import { setTimeout as wait } from "node:timers/promises";
import { asText, isRecord, messageOf } from "@riziro/shared";
import { askService, type HttpRequest } from "@riziro/desktop/network";
import { createAccessToken, type GivenToken } from "../access-token";
import { fetchMedia, type PlatformSite } from "../media";
import type { BotCredentials } from "../platform";
import { answerIn } from "../read-record";
import { PlatformRefusal } from "../speaking";

interface FeishuRequest {
  method?: HttpRequest["method"];
  query?: Readonly<Record<string, string | number | undefined>>;
  body?: object;
  /** For what is no JSON. */
  form?: FormData;
}

/** An app of the international platform only exists there. */
export function homeOf({ address, isOurs }: PlatformSite, { address: own = "" }: BotCredentials): string {
  const url = URL.parse(own);
  return url && isOurs(url) ? url.origin : address;
}

export type FeishuService = ReturnType<typeof createFeishuService>;

/** The platform says that it does not do what was asked, and by which number it calls the reason. */
export class FeishuRefusal extends PlatformRefusal {
  constructor(
    readonly code: number,
    readonly said: string,
  ) {
    super(`${said || "未知错误"} (code: ${code})`);
  }
}

const TOKEN_GONE = [99991661, 99991663, 99991664, 99991665, 99991668];
const TOO_FAST = [99991400, 230020, 11232];
const MOST_TRIES = 4;
const UPLOAD_MS = 3 * 60_000;

export function createFeishuService(site: PlatformSite, credentials: () => BotCredentials) {
  const token = createAccessToken(credentials, (now) => requestToken(site, now));

  async function askOnce(path: string, { method = "GET", query = {}, body, form }: FeishuRequest) {
    const value = await token.current();
    const url = new URL(`${homeOf(site, credentials())}${path}`);
    for (const [name, given] of Object.entries(query)) {
      if (given !== undefined) url.searchParams.set(name, String(given));
    }
    const encoded = form && new Response(form);
    const type = encoded?.headers.get("content-type") ?? "application/json; charset=utf-8";
    const content = encoded ? new Uint8Array(await encoded.arrayBuffer()) : body && JSON.stringify(body);
    const headers = { authorization: `Bearer ${value}`, "content-type": type };
    const request = { url: url.href, method, headers, ...(content && { body: content }) };
    return readAnswer(await askService(site.http, request, [value], form ? { timeLimitMs: UPLOAD_MS } : {}));
  }

  return {
    /** The whole answer. Rejects with a `FeishuRefusal` when it says no. */
    async ask(path: string, request: FeishuRequest = {}): Promise<Record<string, unknown>> {
      for (let tries = 1; ; tries++) {
        try {
          return await askOnce(path, request);
        } catch (error) {
          const code = error instanceof FeishuRefusal ? error.code : 0;
          const isTokenGone = TOKEN_GONE.includes(code);
          const isTooFast = TOO_FAST.includes(code);
          // The platform may take it later, which a refusal would deny.
          if (tries === MOST_TRIES && isTooFast) throw new Error(messageOf(error), { cause: error });
          if (tries === MOST_TRIES || !(isTokenGone || isTooFast)) throw error;
          if (isTokenGone) token.forget();
          else await wait(500 * tries);
        }
      }
    },
    async download(path: string): Promise<Uint8Array> {
      const url = `${homeOf(site, credentials())}${path}`;
      return fetchMedia(site, url, { authorization: `Bearer ${await token.current()}` });
    },
  };
}

export async function requestToken(site: PlatformSite, credentials: BotCredentials): Promise<GivenToken> {
  const { account, secret } = credentials;
  const request = {
    url: `${homeOf(site, credentials)}/open-apis/auth/v3/tenant_access_token/internal`,
    method: "POST",
    headers: { "content-type": "application/json; charset=utf-8" },
    body: JSON.stringify({ app_id: account, app_secret: secret }),
  } as const;
  const answer = readAnswer(await askService(site.http, request, [secret]));
  if (typeof answer.tenant_access_token !== "string") throw new Error("飞书没有给出访问令牌");
  return { value: answer.tenant_access_token, seconds: Number(answer.expire ?? 7200) };
}

/** Refusals come with any status, and successes may lack a code. */
export function readAnswer({ status, text }: { status: number; text: string }): Record<string, unknown> {
  const answer = answerIn({ status, text });
  // The platform has a fault of its own, and says nothing about the request.
  if (status >= 500) throw new Error(`HTTP ${status} ${asText(answer.msg).slice(0, 300)}`.trim());
  const code = Number(answer.code ?? (status < 300 ? 0 : status));
  if (code !== 0) throw new FeishuRefusal(status === 429 ? TOO_FAST[0]! : code, String(answer.msg ?? `HTTP ${status}`));
  return answer;
}

/** What most answers carry. */
export const dataOf = (answer: Record<string, unknown>): Record<string, unknown> =>
  isRecord(answer.data) ? answer.data : {};
