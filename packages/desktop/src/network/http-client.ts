import type { Dispatcher } from "undici";
import { explainFailure } from "./http-failure";
import { connectPinned } from "./pinned-key";
import { openLiveSocket, type LiveSocket, type SocketRequest } from "./live-socket";
import { isOnThisMachine } from "./this-machine";

/**
 * The one way from the host to the network: every request goes through the proxy that the user has chosen. Those to this
 * machine never do: the proxy would look for them on its own, and get their keys.
 */
export interface HttpClient {
  /**
   * Resolves when the answer begins, whatever its status is. Redirects are answers too: to follow one would carry the
   * request's key to wherever it points. Rejects with an `HttpFailure`, or with the reason of the signal.
   */
  send(request: HttpRequest): Promise<HttpAnswer>;
  /** Resolves when it is open, and rejects as `send` does. */
  openSocket(request: SocketRequest): Promise<LiveSocket>;
  /** Ends every request that is still under way. */
  close(): Promise<void>;
}

export interface HttpRequest {
  url: string;
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  headers?: Readonly<Record<string, string>>;
  body?: string | Uint8Array;
  /** Ends the request at any moment, also while its answer is read. */
  signal?: AbortSignal;
  /** How long the other side may think before the answer begins. */
  answerTimeoutMs?: number;
  /** How long it may be silent within the answer. */
  silenceTimeoutMs?: number;
}

export interface HttpAnswer {
  readonly status: number;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  /** What arrives, as it arrives. To stop reading ends the request. */
  readonly body: AsyncIterable<Uint8Array>;
  /** The first so many bytes of the body as text; what follows is never fetched. */
  readText(maximumBytes: number): Promise<{ text: string; isComplete: boolean }>;
}

export interface HttpClientOptions {
  /** The address of the proxy for the next request. What it throws fails the request: nothing goes around a proxy. */
  proxyUrl(): Promise<string | undefined>;
  /** For a proxy of ours that judges every address. */
  proxiesThisMachine?: boolean;
  /**
   * The other side is known by its key, and no authority has to vouch for it: "sha256/" and the digest of the key. Nothing
   * is sent to anybody else. There is no proxy then.
   */
  pinnedKey?: string | undefined;
  /** Some services turn away who does not say what it is. */
  userAgent: string;
}

export function createHttpClient(options: HttpClientOptions): HttpClient {
  const { proxyUrl, proxiesThisMachine, pinnedKey, userAgent } = options;
  // Both keep connections open for the next request.
  let direct: Dispatcher | undefined;
  let proxied: { proxy: string; dispatcher: Dispatcher } | undefined;

  function roadThrough(proxy: string | undefined, { Agent, ProxyAgent }: typeof import("undici")): Dispatcher {
    if (pinnedKey) return (direct ??= new Agent({ connect: connectPinned(pinnedKey) }));
    if (!proxy) return (direct ??= new Agent());
    if (proxied?.proxy === proxy) return proxied.dispatcher;
    void proxied?.dispatcher.close(); // once its last answer has been read
    // Only what is encrypted needs a tunnel; many proxies refuse one for anything else.
    proxied = { proxy, dispatcher: new ProxyAgent({ uri: proxy, proxyTunnel: false }) };
    return proxied.dispatcher;
  }

  const proxyFor = async (url: string) => (!proxiesThisMachine && isOnThisMachine(url) ? undefined : proxyUrl());

  return {
    async send({ url, method = "GET", headers, body, signal, answerTimeoutMs = 30_000, silenceTimeoutMs = 120_000 }) {
      signal?.throwIfAborted();
      const proxy = await proxyFor(url);
      const explain = (error: unknown) => (signal?.aborted ? signal.reason : explainFailure(error, url, proxy));
      try {
        const undici = await import("undici"); // loaded when it is first needed, not at start
        const answer = await undici.request(url, {
          dispatcher: roadThrough(proxy, undici),
          method,
          headers: { "user-agent": userAgent, "accept-encoding": "identity", ...lowerCased(headers) },
          body: body ?? null,
          signal: signal ?? null,
          headersTimeout: answerTimeoutMs,
          bodyTimeout: silenceTimeoutMs,
        });
        return formAnswer(answer, explain);
      } catch (error) {
        throw explain(error);
      }
    },

    async openSocket(request) {
      const proxy = await proxyFor(request.url);
      try {
        const undici = await import("undici");
        return await openLiveSocket(undici, roadThrough(proxy, undici), request);
      } catch (error) {
        request.signal?.throwIfAborted();
        throw explainFailure(error, request.url, proxy);
      }
    },

    async close() {
      await Promise.all([direct?.destroy(), proxied?.dispatcher.destroy()]);
      direct = proxied = undefined;
    },
  };
}

function formAnswer({ statusCode, headers, body }: Dispatcher.ResponseData, explain: (error: unknown) => unknown) {
  async function* pieces(): AsyncGenerator<Uint8Array> {
    try {
      for await (const piece of body) yield piece as Uint8Array;
    } catch (error) {
      throw explain(error);
    }
  }

  async function readText(maximumBytes: number) {
    const parts: Uint8Array[] = [];
    let bytes = 0;
    for await (const piece of pieces()) {
      parts.push(piece.subarray(0, maximumBytes - bytes));
      bytes += piece.length;
      if (bytes > maximumBytes) break;
    }
    return { text: new TextDecoder().decode(Buffer.concat(parts)), isComplete: bytes <= maximumBytes };
  }

  return { status: statusCode, headers, body: pieces(), readText } satisfies HttpAnswer;
}

/** So that a request's own header replaces the usual one, however it is written. */
function lowerCased(headers: HttpRequest["headers"] = {}): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}
