import { isRecord, parseJson } from "@riziro/shared";
import { askService, type HttpClient, type HttpRequest } from "@riziro/desktop/network";

const TIME_LIMIT_MS = 10_000;

export interface AccountRequest {
  method?: HttpRequest["method"];
  /** With its query. */
  path: string;
  body?: unknown;
  /** Whose request it is. */
  token?: string;
  headers?: Record<string, string>;
  timeLimitMs?: number;
  /** Another service than the one that is set up. */
  baseUrl?: string;
}

export interface AccountAnswer {
  status: number;
  isSuccess: boolean;
  /** What the JSON says; the text when it is none. */
  data: unknown;
  /** By how much the service's clock is ahead of this machine's. */
  clockAheadMs: number;
}

export interface AccountService {
  readonly baseUrl: string;
  /** Rejects when no whole answer comes in time. */
  ask(request: AccountRequest): Promise<AccountAnswer>;
  /** What it says of itself, to anybody. Nothing when it does not answer, or is none. */
  describe(path: string): Promise<Record<string, unknown>>;
}

export function createAccountService(http: HttpClient, address: string): AccountService {
  const baseUrl = address.trim().replace(/\/+$/, "");
  const service: AccountService = {
    baseUrl,
    async describe(path) {
      const answer = baseUrl ? await service.ask({ path }).catch(() => undefined) : undefined;
      return answer?.isSuccess && isRecord(answer.data) ? answer.data : {};
    },
    async ask({ method = "GET", path, body, token, headers, timeLimitMs = TIME_LIMIT_MS, ...request }) {
      const sent = {
        url: (request.baseUrl ?? baseUrl) + path,
        method,
        headers: {
          ...(token && { authorization: `Bearer ${token}` }),
          ...(body !== undefined && { "content-type": "application/json" }),
          ...headers,
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      };
      const { status, isSuccess, isComplete, text, date } = await askService(http, sent, token ? [token] : [], {
        timeLimitMs,
      });
      if (!isComplete) throw new Error("团队服务器的回答过长");
      return {
        status,
        isSuccess,
        data: parseJson(text) ?? text,
        clockAheadMs: date === undefined ? 0 : date - Date.now(),
      };
    },
  };
  return service;
}
