/**
 * A model provider on this machine: it speaks the protocols of the real ones, remembers what it was asked, and
 * misbehaves on order. Tests start it in their own process, people with `npm run provider`. As somebody's proxy it
 * stands for every service in `services.ts`, with what that refuses.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";
import { behaviours, countTokens, sendPage } from "./behaviours";
import { headersWithoutKeys, keysOf, pathWithoutKey, type RecordedRequest } from "./record";
import type { Question } from "./question";
import type { Script } from "./script";
import type { Asked } from "./service-rules";
import { serviceAt } from "./services";
import { wireOf, type Model } from "./wires";

export { readQuestion, type Question } from "./question";
export type { RecordedRequest } from "./record";
export type { Script, ScriptStep } from "./script";
export { services, type Service } from "./services";

export interface ModelProvider {
  /** Without "/" at its end. An order may follow: `${url}/silence/v1`. */
  readonly url: string;
  /** Everything that was asked so far, oldest first. */
  readonly requests: readonly RecordedRequest[];
  /** Answers the next questions with these scripts, one after another. */
  play(...scripts: readonly Script[]): void;
  /** For who asks so much that it would fill the memory. */
  forgetRequests(): void;
  /** Nobody reaches it, until what this answers has been called. */
  goAway(): Promise<() => Promise<void>>;
  close(): Promise<void>;
}

export interface ModelProviderOptions {
  /** The only key that is right. */
  key: string;
  port?: number;
  models?: readonly Model[];
  /** Where the order "redirect" points; to this provider itself when absent. */
  elsewhere?: string;
  /** What to answer when no script waits; undefined leaves it to the provider, which has something to say. */
  answer?(question: Question): Script | undefined;
  onRequest?(request: RecordedRequest): void;
}

const MODELS: readonly Model[] = [
  { id: "riziro-small", name: "Riziro Small" },
  { id: "riziro-large", name: "Riziro Large" },
  { id: "text-embedding-3-large", name: "Embedding" },
];

export async function startModelProvider(options: ModelProviderOptions): Promise<ModelProvider> {
  const { key, port = 0, models = MODELS, onRequest } = options;
  const requests: RecordedRequest[] = [];
  const waiting: Script[] = [];
  const { url, server, close } = await startLoopbackServer(answer, { port });

  function takeScript(question: Question): Script | undefined {
    const place = waiting.findIndex((script) => script.when?.(question) ?? true);
    return place < 0 ? undefined : waiting.splice(place, 1)[0];
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = new URL(request.url ?? "/", url);
    const bytes = await readBody(request);
    const arrivedAt = performance.now();
    const body = parse(bytes.toString("utf8"));
    const [, first = ""] = address.pathname.split("/");
    const order = Object.hasOwn(behaviours, first) ? first : "";
    const elsewhere = address.origin === url ? undefined : serviceAt(address);
    const path = elsewhere?.path ?? (order ? address.pathname.slice(order.length + 1) : address.pathname);
    const wire = wireOf(request.method ?? "", path, "anthropic-version" in request.headers);
    const sent = keysOf(request, address);
    const model = /\/models\/([^/:]+):/.exec(path)?.[1] ?? (body as { model?: string } | null)?.model;

    const record: RecordedRequest = {
      method: request.method ?? "",
      path: pathWithoutKey(address),
      wire: wire?.name ?? "unknown",
      headers: headersWithoutKeys(request),
      key: sent.length === 0 ? "none" : sent.every((one) => one === key) ? "right" : "wrong",
      model: model && decodeURIComponent(model),
      body,
      isAbandoned: false,
    };
    requests.push(record);
    onRequest?.(record);
    response.on("close", () => (record.isAbandoned = !response.writableFinished));

    if (path.endsWith("/v1/messages/count_tokens")) return sendJson(response, 200, { input_tokens: countTokens(body) });
    if (!wire) return sendPage(response, 404, "404 Not Found");
    const service = elsewhere?.service;
    behaviours[order]!({
      habits: service?.habits,
      refuse() {
        const asked = { wire: wire.name, body: body as Asked["body"], headers: record.headers };
        record.refusal = service?.rules.map((rule) => rule(asked)).find(Boolean);
        return record.refusal;
      },
      wire,
      response,
      arrivedAt,
      page: (wire.pageParameter && address.searchParams.get(wire.pageParameter)) ?? undefined,
      isCatalog: request.method === "GET",
      model: record.model ?? "",
      isKeyRight: record.key === "right" || wire.name === "ollama",
      key: sent[0] ?? "",
      models: service ? [{ id: service.model, name: service.model }] : models,
      body,
      isStream: path.endsWith(":streamGenerateContent") || (body as { stream?: boolean } | null)?.stream === true,
      script: (question) => takeScript(question) ?? options.answer?.(question),
      elsewhere: options.elsewhere ?? url + path,
    });
  }

  return {
    url,
    requests,
    play: (...scripts) => void waiting.push(...scripts),
    forgetRequests: () => void (requests.length = 0),
    async goAway() {
      await close();
      return () => new Promise((resolve) => server.listen(Number(new URL(url).port), "127.0.0.1", resolve));
    },
    close,
  };
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece as Buffer);
  return Buffer.concat(pieces);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text || null;
  }
}
