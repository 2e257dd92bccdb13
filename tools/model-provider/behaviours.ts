/**
 * How the provider treats a request. The first part of an address orders it: a channel at `<provider>/html/v1` meets
 * a web page where JSON is expected. So each client has its own, and people order by typing an address.
 */
import type { ServerResponse } from "node:http";
import { sendJson } from "../testing/loopback-server";
import { answerQuestion, answerShortly } from "./conversation";
import { readQuestion, type Question } from "./question";
import { replyWriters } from "./reply-writers";
import { playScript, type Script } from "./script";
import type { Habits } from "./services";
import type { CatalogPage, Model, Wire } from "./wires";

interface Exchange {
  readonly wire: Wire;
  readonly response: ServerResponse;
  /** To read a long question takes this provider some milliseconds, and nobody is to measure them as their own. */
  readonly arrivedAt: number;
  readonly habits: Habits | undefined;
  /** Why the service that is meant does not take the request. */
  refuse(): string | undefined;
  /** The page of the catalog that is asked for; undefined for the first one. */
  readonly page: string | undefined;
  readonly isCatalog: boolean;
  readonly model: string;
  readonly isKeyRight: boolean;
  readonly key: string;
  readonly models: readonly Model[];
  readonly body: unknown;
  /** The client wants to read the answer while it is written. */
  readonly isStream: boolean;
  /** What to answer; undefined leaves it to the provider. */
  script(question: Question): Script | undefined;
  /** Where the order "redirect" points. */
  readonly elsewhere: string;
}

type Behaviour = (exchange: Exchange) => void;

/** Not in the catalog: a name that tells Riziro how small its window is. */
const WITH_WINDOW = /^riziro-\d+k$/;
const PAGE_LENGTH = 2;
const SLOW_MS = 3000;

const orderly: Behaviour = (exchange) => {
  const { wire, response, isCatalog, isKeyRight, key, model, models } = exchange;
  if (!isKeyRight) {
    // Some providers repeat the key that they refuse.
    sendRefusal(exchange, 401, `Incorrect API key provided: ${key}`);
  } else if (isCatalog) {
    sendJson(response, 200, wire.formCatalog(pageOf(exchange)));
  } else if (!models.some(({ id }) => id === model) && !WITH_WINDOW.test(model)) {
    sendRefusal(exchange, 404, `The model ${model} does not exist`);
  } else {
    const refusal = exchange.refuse();
    if (refusal) sendRefusal(exchange, 400, refusal);
    else answer(exchange);
  }
};

function sendRefusal({ wire, response, habits = {} }: Exchange, code: number, message: string): void {
  const { status, body } = wire.formError(code, message, habits.refusesWith200);
  if (!habits.greeting) return sendJson(response, habits.refusesWith200 ? 200 : status, body);
  response.writeHead(200, { "content-type": "text/event-stream" });
  response.end(`${habits.greeting}data: ${JSON.stringify(body)}\n\n`);
}

function answer(exchange: Exchange): void {
  const { wire, response, model, body, isStream, script, habits = {} } = exchange;
  const question = readQuestion(body);
  const formWriter = replyWriters[wire.name];
  if (!isStream || !formWriter) {
    const { generationConfig: limits } = body as { generationConfig?: { maxOutputTokens?: number } };
    const isTooShort = habits.thinksFirst && (limits?.maxOutputTokens ?? Infinity) < 256;
    return sendJson(response, 200, wire.formAnswer(model, isTooShort ? "" : answerShortly(question)));
  }
  const played =
    script(question) ?? answerQuestion(question, /"(thinking|reasoning|thinkingConfig)"/.test(JSON.stringify(body)));
  if (played.refusal) {
    const { status, message, headers = {} } = played.refusal;
    response.setHeaders(new Map(Object.entries(headers)));
    return sendRefusal(exchange, status, message);
  }
  const usage = played.usage ?? { input: countTokens(body), output: countTokens(played.steps ?? []) };
  void playScript(played, formWriter(model, usage, habits), exchange);
}

export const countTokens = (value: unknown): number => Math.ceil(JSON.stringify(value).length / 4);

export const behaviours: Readonly<Record<string, Behaviour>> = {
  "": orderly,
  "wrong-key": (exchange) => orderly({ ...exchange, isKeyRight: false }),
  html: ({ response }) => sendPage(response, 200, "欢迎使用网关"),
  silence: () => {},
  slow(exchange) {
    const timer = setTimeout(() => orderly(exchange), SLOW_MS);
    exchange.response.on("close", () => clearTimeout(timer));
  },
  cut({ response }) {
    response.writeHead(200, { "content-type": "application/json" });
    response.write('{"object":"list","data":[', () => response.destroy());
  },
  "repeating-catalog": (exchange) => {
    const { wire, response, models, isCatalog } = exchange;
    if (!isCatalog) return orderly(exchange);
    sendJson(response, 200, wire.formCatalog({ models: models.slice(0, PAGE_LENGTH), next: "1" }));
  },
  "no-catalog": (exchange) => (exchange.isCatalog ? sendPage(exchange.response, 404, "Not Found") : orderly(exchange)),
  redirect({ response, elsewhere }) {
    response.writeHead(307, { location: elsewhere }).end();
  },
};

/** Protocols without pages get the whole catalog. */
function pageOf({ wire, page, models }: Exchange): CatalogPage {
  if (!wire.pageParameter) return { models };
  const isBegin = page === undefined;
  const start = isBegin ? 0 : wire.name === "anthropic" ? models.findIndex(({ id }) => id === page) + 1 : Number(page);
  const end = start + PAGE_LENGTH;
  return { models: models.slice(start, end), ...(end < models.length && { next: String(end) }) };
}

export function sendPage(response: ServerResponse, status: number, title: string): void {
  const html = `<!DOCTYPE html>\n<html><head><title>${title}</title></head><body><h1>${title}</h1></body></html>\n`;
  response.writeHead(status, { "content-type": "text/html; charset=utf-8" }).end(html);
}
