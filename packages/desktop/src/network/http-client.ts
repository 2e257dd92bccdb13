import { isIP, type LookupFunction } from "node:net";
import { pipeline, type Readable } from "node:stream";
import { createBrotliDecompress, createUnzip } from "node:zlib";
import type { Dispatcher } from "undici";
import { formAnswer } from "./http-answer";
import { explainFailure, HttpFailure } from "./http-failure";
import { connectPinned } from "./pinned-key";
import { openLiveSocket, type LiveSocket, type SocketRequest } from "./live-socket";
import { insideFailure, parseHttpUrl, publicOnly } from "./public-address";
import { trustAsSystemDoes } from "./system-certificates";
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
  /** For an address that others have named: it must lead neither to this machine nor into the person's own network. */
  staysOutside?: boolean;
}

export interface HttpAnswer {
  readonly status: number;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  /** The content, as it arrives. To stop reading ends the request. */
  readonly body: AsyncIterable<Uint8Array>;
  /** The first so many bytes of the body as text; what follows is never fetched. */
  readText(maximumBytes: number): Promise<{ text: string; isComplete: boolean }>;
}

interface HttpClientOptions {
  /** The address of the proxy for a request to `url`. What it throws fails the request: nothing goes around a proxy. */
  proxyUrl(url: string): Promise<string | undefined>;
  /** For a proxy of ours that judges every address. */
  proxiesThisMachine?: boolean;
  /**
   * For a service that is known by its key alone, and for which no authority has to vouch: "sha256/" and the digest of
   * the key. Nothing is sent to anybody else. There is no proxy then.
   */
  pinnedKey?: string | undefined;
  /** Some services turn away who does not say what it is. */
  userAgent: string;
  /** How names are looked up for requests that stay outside; as the system does when absent. */
  lookup?: LookupFunction;
}

export function createHttpClient(options: HttpClientOptions): HttpClient {
  const { proxyUrl, proxiesThisMachine, pinnedKey, userAgent } = options;
  // All keep connections open for the next request.
  let direct: Dispatcher | undefined;
  let outside: Dispatcher | undefined;
  let proxied: { proxy: string; dispatcher: Dispatcher } | undefined;

  function roadThrough(proxy: string | undefined, { Agent, ProxyAgent }: typeof import("undici")): Dispatcher {
    if (pinnedKey) return (direct ??= new Agent({ connect: connectPinned(pinnedKey) }));
    if (!proxy) return (direct ??= new Agent());
    if (proxied?.proxy === proxy) return proxied.dispatcher;
    void proxied?.dispatcher.close(); // once its last answer has been read
    // Only encrypted requests need a tunnel; many proxies refuse one for anything else.
    proxied = { proxy, dispatcher: new ProxyAgent({ uri: proxy, proxyTunnel: false }) };
    return proxied.dispatcher;
  }

  const lookup: LookupFunction = publicOnly(
    options.lookup ?? ((...asked) => process.getBuiltinModule("node:dns").lookup(...asked)),
  );

  /** A proxy looks the name up itself. What is known here to lead inside never gets there. */
  async function assertOutside(url: string, proxy: string | undefined): Promise<void> {
    const host = new URL(url).hostname;
    if (parseHttpUrl(url) === undefined) throw insideFailure(host);
    if (!proxy || isIP(host.replace(/^\[|\]$/g, ""))) return;
    await new Promise<void>((resolve, reject) =>
      lookup(host, {}, (error) => (error instanceof HttpFailure ? reject(error) : resolve())),
    );
  }

  const proxyFor = async (url: string) => (!proxiesThisMachine && isOnThisMachine(url) ? undefined : proxyUrl(url));

  return {
    async send({ url, method = "GET", headers: asked, body, signal, staysOutside, ...limits }) {
      const { answerTimeoutMs = 30_000, silenceTimeoutMs = 120_000 } = limits;
      signal?.throwIfAborted();
      const proxy = await proxyFor(url);
      if (staysOutside) await assertOutside(url, proxy);
      if (isEncrypted(url, proxy)) await trustAsSystemDoes();
      const explain = (error: unknown) => (signal?.aborted ? signal.reason : explainFailure(error, url, proxy));
      try {
        const undici = await import("undici"); // loaded when it is first needed, not at start
        const dispatcher =
          staysOutside && !proxy ? (outside ??= new undici.Agent({ connect: { lookup } })) : roadThrough(proxy, undici);
        const answer = await undici.request(url, {
          dispatcher,
          method,
          headers: { "user-agent": userAgent, "accept-encoding": "identity", ...lowerCased(asked) },
          body: body ?? null,
          signal: signal ?? null,
          headersTimeout: answerTimeoutMs,
          bodyTimeout: silenceTimeoutMs,
        });
        const { "content-encoding": packing, ...headers } = answer.headers;
        return formAnswer({ status: answer.statusCode, headers }, piecesOf(unpacked(answer.body, packing), explain));
      } catch (error) {
        throw explain(error);
      }
    },

    async openSocket(request) {
      const proxy = await proxyFor(request.url);
      if (isEncrypted(request.url, proxy)) await trustAsSystemDoes();
      try {
        const undici = await import("undici");
        return await openLiveSocket(undici, roadThrough(proxy, undici), request);
      } catch (error) {
        request.signal?.throwIfAborted();
        throw explainFailure(error, request.url, proxy);
      }
    },

    async close() {
      await Promise.all([direct?.destroy(), outside?.destroy(), proxied?.dispatcher.destroy()]);
      direct = outside = proxied = undefined;
    },
  };
}

const isEncrypted = (...urls: (string | undefined)[]) => urls.some((url) => /^(https|wss):/i.test(url ?? ""));

/** Nobody asks for it, and some gateways pack their answers all the same. Others only say so. */
async function* unpacked(body: Readable, packing: string | string[] | undefined): AsyncGenerator<Uint8Array> {
  const isBrotli = /^br$/i.test(String(packing));
  if (!isBrotli && !/gzip|deflate/i.test(String(packing))) return yield* body;
  const pieces = body[Symbol.asyncIterator]() as AsyncIterableIterator<Uint8Array>;
  const { value: first } = await pieces.next();
  if (!first) return;
  async function* all() {
    yield first!;
    yield* pieces;
  }
  try {
    const isPacked = isBrotli || first[0] === 0x1f || first[0] === 0x78;
    // The reader of what comes out hears of every failure.
    yield* isPacked ? pipeline(all, isBrotli ? createBrotliDecompress() : createUnzip(), () => {}) : all();
  } finally {
    body.destroy();
  }
}

async function* piecesOf(
  body: AsyncIterable<Uint8Array>,
  explain: (error: unknown) => unknown,
): AsyncGenerator<Uint8Array> {
  try {
    yield* body;
  } catch (error) {
    throw explain(error);
  }
}

/** So that a request's own header replaces the usual one, however it is written. */
function lowerCased(headers: HttpRequest["headers"] = {}): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}
