import type { HttpClient } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import { REFUSES_CHAT, routeTo, type ChatRefusal, type CoreIdentity, type CoreRoute } from "@riziro/shared/core";
import type { CoreCall } from "../wire/calls";

/** One of the ways that lead to a Core. */
export interface CoreWay {
  /** Speaks only with the holder of the key, where one is known. */
  http: HttpClient;
  /** Without a slash at its end. */
  baseUrl: string;
  token: string;
  /** The Core's owner has invited this desktop. */
  isPaired?: boolean;
}

/** A Core has refused, in its own words, or could not be asked. */
export class CoreClientError extends Error {
  constructor(
    message: string,
    readonly status?: number,
    readonly code?: string,
  ) {
    super(message);
    this.name = "CoreClientError";
  }
}

/** An operation may ask a model. Whoever no longer wants the answer ends it with the signal. */
const LONGEST_ANSWER_MS = 600_000;
const LARGEST_ANSWER = 256 * 1024 * 1024;

export interface CoreRequests {
  identity(timeoutMs?: number): Promise<CoreIdentity>;
  ask(call: CoreCall): Promise<unknown>;
}

export function createCoreRequests({ http, baseUrl, token }: CoreWay, signal?: AbortSignal): CoreRequests {
  async function send(
    route: CoreRoute,
    { id, query, body }: Pick<CoreCall, "id" | "query" | "body">,
    timeoutMs = LONGEST_ANSWER_MS,
  ) {
    const { method, path } = routeTo(route, id);
    // A blank as "%20": not every Core takes a plus sign for one.
    const given = Object.entries(query ?? {}).flatMap(([key, value]) =>
      value == null ? [] : `${key}=${encodeURIComponent(String(value))}`,
    );
    const answer = await http.send({
      url: `${baseUrl}${path}${given.length > 0 ? `?${given.join("&")}` : ""}`,
      method,
      headers: {
        authorization: `Bearer ${token}`,
        ...(body !== undefined && { "content-type": "application/json" }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
      answerTimeoutMs: timeoutMs,
    });
    const { text, isComplete } = await answer.readText(LARGEST_ANSWER);
    if (!isComplete) throw new CoreClientError("Core 的回答过大");
    const value = decode(text);
    if (answer.status >= 200 && answer.status < 300) return value;
    const { error, code } = isRecord(value) ? value : {};
    if (id === "chat" && isChatRefusal(error)) {
      throw new CoreClientError(error.message || "Core明确拒绝Chat请求", answer.status, error.code);
    }
    const message = typeof error === "string" ? error : `Core 请求失败 (${answer.status})`;
    throw new CoreClientError(message, answer.status, typeof code === "string" ? code : undefined);
  }

  return {
    identity: async (timeoutMs) => (await send("identity", {}, timeoutMs)) as CoreIdentity,
    async ask({ route, timeoutMs, ...call }) {
      const value = await send(route, call, timeoutMs);
      return route === "operation" ? (value as { result?: unknown } | undefined)?.result : value;
    },
  };
}

const isChatRefusal = (error: unknown): error is ChatRefusal =>
  isRecord(error) && error.version === 1 && error.disposition === "rejected" && error.code === REFUSES_CHAT;

function decode(text: string): unknown {
  if (text.trim() === "") return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
