import type { SimpleStreamOptions } from "@earendil-works/pi-ai";
import type { RunCredentials } from "@riziro/agent-core/contract";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import {
  anthropicRequestHeaders,
  productUserAgent,
  requiresProductUserAgent,
  sentKey,
  withoutKey,
} from "@riziro/shared/providers";
import type { DescribedModel } from "./describe-model";
import { encodeReasoning } from "./reasoning";

/** How one query reaches its model. */
export interface Connection {
  key: string;
  /** Laid over the library's own for every request, also for those that summarise. */
  requestOptions: Pick<SimpleStreamOptions, "fetch" | "headers" | "onPayload" | "timeoutMs" | "transport">;
  /** The library's words for the last request's failure, made fit to be stored and shown. */
  explain(failure: string): string;
}

/** A model may think this long without a word; one on the person's own machine may first have to be loaded. */
const SILENCE_MS = 300_000;
const LOCAL_SILENCE_MS = 600_000;
/** A shorter "key" is a stand-in such as "ollama", and may be an ordinary word of the text. */
const SHORTEST_SECRET = 8;
const STATUSES_WITHOUT_BODY = [204, 205, 304];

export function createConnection(
  credentials: RunCredentials,
  { entry, reasoning }: DescribedModel,
  { http, productVersion }: { http: HttpClient; productVersion: string },
): Connection {
  const { provider } = credentials;
  const key = sentKey(provider, credentials.apiKey);
  if (!key) throw new Error(`${provider === "xai" ? "xAI " : ""}API Key 缺失，请在渠道设置中填写 API Key`);
  const timeoutMs = provider === "ollama" || provider === "local" ? LOCAL_SILENCE_MS : SILENCE_MS;
  /** The makers' clients say no more than "Connection error."; ours knows what went wrong and what to do. */
  let networkFailure: string | undefined;

  function noted(error: unknown): unknown {
    if (!(error instanceof HttpFailure)) return error;
    // By the English words the library knows that another try is worth it, and the run which advice to give.
    const { code = error.kind } = (error.cause ?? {}) as { code?: string };
    networkFailure = `${error.message} (network error: ${code})`;
    return new Error(networkFailure);
  }

  /** Through the host's one client, so through the person's proxy, and never after a redirect. */
  const fetch: typeof globalThis.fetch = async (address, options) => {
    networkFailure = undefined;
    const request = new Request(address, { ...options, signal: null });
    try {
      const answer = await http.send({
        url: request.url,
        method: "POST",
        headers: Object.fromEntries(request.headers),
        body: typeof options?.body === "string" ? options.body : new Uint8Array(await request.arrayBuffer()),
        signal: options?.signal ?? undefined,
        answerTimeoutMs: timeoutMs,
        silenceTimeoutMs: timeoutMs,
      });
      const pieces = answer.body[Symbol.asyncIterator]();
      const body = new ReadableStream<Uint8Array>({
        async pull(stream) {
          const next = await pieces.next().catch((error: unknown) => Promise.reject(noted(error) as Error));
          if (next.done) stream.close();
          else stream.enqueue(next.value);
        },
        // Not awaited: it waits behind a read that only the request's signal can end.
        cancel: () => void pieces.return?.().catch(() => {}),
      });
      return new Response(STATUSES_WITHOUT_BODY.includes(answer.status) ? null : body, {
        status: answer.status,
        headers: Object.entries(answer.headers).map(([name, value]): [string, string] => [name, String(value)]),
      });
    } catch (error) {
      throw noted(error);
    }
  };

  function headers(): SimpleStreamOptions["headers"] {
    const named = requiresProductUserAgent(provider) && { "User-Agent": productUserAgent(productVersion) };
    if (entry.api !== "anthropic-messages") return { ...named };
    const usual = anthropicRequestHeaders(provider, credentials.apiKey, productVersion);
    const isBearerOnly = credentials.forceBearerAuth === true || !("x-api-key" in usual);
    return { ...named, Authorization: `Bearer ${key}`, ...(isBearerOnly && { "x-api-key": null }) };
  }

  return {
    key,
    requestOptions: {
      fetch,
      headers: headers(),
      onPayload: (body) => encodeReasoning(body, entry.api, reasoning),
      timeoutMs,
      // A WebSocket would go around `fetch`, and so around the proxy.
      transport: "sse",
    },
    explain: (failure) => networkFailure ?? (key.length < SHORTEST_SECRET ? failure : withoutKey(failure, key)),
  };
}
