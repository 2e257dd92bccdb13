/**
 * The runtime's program runs the agent's commands, so whatever it is given, they can find: in its environment, its
 * memory, its records. It is therefore never given the channel's key. It asks the model through this relay, with a
 * pass that is worth nothing after the turn, and the key is put in here.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream/promises";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { createHttpClient, createStrangers, HttpFailure, isSameSecret, readWhole } from "@riziro/desktop/network";
import { createPatience, longestSilenceMs } from "@riziro/agent-core/patience";
import { modelAsked, modelIn, serviceLine } from "@riziro/model-client";
import { ServiceRefusal } from "@riziro/shared/failures";
import {
  normalizeAnthropicBaseUrl,
  productUserAgent,
  PROVIDER_DIRECTORY,
  requestHeaders,
} from "@riziro/shared/providers";
import { numberIn, refusalFor, withToldFailure } from "./refusals";
import { countRequest } from "./request-usage";

export interface KeyRelay {
  readonly url: string;
  readonly pass: string;
  /**
   * Why a request got no whole answer, by what the program says of it: it is told only what it shall do. Without that, of
   * the newest one.
   */
  failureBehind(message?: string): RequestFailure | undefined;
  close(): Promise<void>;
}

export type RequestFailure = HttpFailure | ServiceRefusal;

const MODEL_REQUEST = /^\/v1\/messages(?:\/count_tokens)?(?:\?[\w=&]*)?$/;
const NOT_PASSED_ON =
  /^(?:host|connection|keep-alive|transfer-encoding|content-length|accept-encoding|authorization|x-api-key|location)$/;

export async function openKeyRelay(
  { credentials, allowance, onRetry }: Pick<AgentQueryRequest, "credentials" | "allowance" | "onRetry">,
  productVersion: string,
  stopped: AbortSignal,
): Promise<KeyRelay> {
  const { baseUrl, currentProxy } = credentials;
  const root = normalizeAnthropicBaseUrl(baseUrl || PROVIDER_DIRECTORY.anthropic.baseUrl);
  const ownHeaders = requestHeaders("anthropic-messages", credentials, productVersion);
  const client = createHttpClient({
    proxyUrl: currentProxy ?? (async () => undefined),
    userAgent: productUserAgent(productVersion),
  });
  const http = createPatience(onRetry).clientOver(serviceLine(credentials.through?.(client) ?? client), modelAsked);
  const pass = randomBytes(24).toString("hex");
  const strangers = createStrangers();
  /** Sub-agents ask at the same time, and fail for reasons of their own. */
  const failures: RequestFailure[] = [];
  let lastFailure: RequestFailure | undefined;

  async function relay(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isSameSecret(String(request.headers["x-api-key"]), pass)) return void response.writeHead(401).end();
    strangers.trust(request.socket);
    // Sub-agents in the background would go on, and ask what to do now that their commands have ended.
    if (stopped.aborted) return void response.destroy();
    if (request.method !== "POST" || !MODEL_REQUEST.test(request.url ?? "")) return void response.writeHead(404).end();

    lastFailure = undefined;
    const left = new AbortController();
    response.once("close", () => left.abort());
    const asked = {
      url: root + request.url,
      method: "POST" as const,
      headers: { ...passedOn(request.headers), ...ownHeaders },
      body: await readWhole({ body: request }, Infinity, ""),
    };
    const answer = await http.send({
      ...asked,
      signal: left.signal,
      // The program has a limit of its own for the first word. A reply that falls silent later it gives up, but one that
      // breaks off it asks for again.
      answerTimeoutMs: 0,
      silenceTimeoutMs: longestSilenceMs(credentials.provider),
    });
    response.writeHead(answer.status, passedOn(answer.headers)).flushHeaders();
    await pipeline(withToldFailure(answer.body, note), countRequest(allowance, modelIn(asked)), response);
  }

  /** Answers its number. */
  function note(failure: unknown): number {
    if (!(failure instanceof HttpFailure || failure instanceof ServiceRefusal)) return NaN;
    lastFailure = failure;
    return failures.push(failure) - 1;
  }

  const server = createServer({ noDelay: true, keepAliveTimeout: 0 }, (request, response) => {
    relay(request, response).catch((error: unknown) => {
      if (response.headersSent) return void response.destroy();
      const number = note(error);
      if (!(error instanceof ServiceRefusal)) return void response.destroy();
      const { status, headers, body } = refusalFor(error.failure, number);
      response.writeHead(status, headers).end(body);
    });
  });
  server.on("connection", strangers.arrive);
  await once(server.listen(0, "127.0.0.1"), "listening");

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    pass,
    failureBehind: (message = "") => failures[numberIn(message)] ?? lastFailure,
    close() {
      server.close().closeAllConnections();
      return http.close();
    },
  };
}

function passedOn(headers: IncomingHttpHeaders): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => !NOT_PASSED_ON.test(name));
  return Object.fromEntries(kept.map(([name, value]) => [name, String(value)]));
}
