/*
 * Sends one formed request to a model service, passes on the events that the gatherer accepts, and
 * returns the finished step. streamReply is the loop of attempts around streamOnce, which sends,
 * decodes and gathers a single answer. Whether an event has reached the caller decides what an
 * error means: before the first one, a passing failure leads to a pause and another attempt; after
 * it, the error ends the call, since the caller already holds part of the reply.
 */
import { setTimeout as wait } from "node:timers/promises";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { LONGEST_REST_MS, mayPassSoon, ServiceRefusal } from "@riziro/shared/failures";
import { loadingTimeMs, withoutKey } from "@riziro/shared/providers";
import { withAccess, type FormedRequest, type ModelAccess, type ProtocolAdapter } from "../protocols/adapter";
import { parseObject } from "../service-line/parse-object";
import { createEventDecoder } from "./event-data";
import { createReplyGatherer } from "./gather-reply";
import { ReplyFailure, type ReplyEvent, type ReplyStep } from "./reply";

interface ReplyStreamOptions {
  /** A service line. */
  http: HttpClient;
  model: Pick<ModelAccess, "provider" | "apiKey"> & { adapter: ProtocolAdapter };
  request: FormedRequest;
  signal: AbortSignal;
  onEvent(event: ReplyEvent): void;
  /** The service is too busy, and is asked again after so long. */
  onRest?(ms: number): void;
  answerTimeoutMs?: number;
  silenceTimeoutMs?: number;
  retryDelay?: RetryDelay;
}

/** How long to wait after an attempt that failed, given what was waited before; 0 to give up. */
type RetryDelay = (attempt: number, waitedMs: number) => number;

const MAXIMUM_ATTEMPTS = 5;
const RETRY_BUDGET_MS = 30_000;
const LONGEST_DELAY_MS = 8000;

/**
 * Gives 1000, 2000, 4000 and 8000 ms after attempts 1 to 4, 15 000 ms together. The budget matters
 * once longer rests came before: with 27 000 ms waited, attempt 3 would add 4000, pass 30 000, and
 * gets 0.
 */
const doublingDelay: RetryDelay = (attempt, waitedMs) => {
  const delay = Math.min(1000 * 2 ** (attempt - 1), LONGEST_DELAY_MS);
  return waitedMs + delay > RETRY_BUDGET_MS ? 0 : delay;
};

/** Asks a model. What fails before the model has said anything is tried again. */
export async function streamReply(options: ReplyStreamOptions): Promise<ReplyStep> {
  const { signal, onEvent, retryDelay = doublingDelay } = options;
  let waitedMs = 0;
  for (let attempt = 1; ; attempt++) {
    let hasSpoken = false;
    try {
      // The await keeps a rejection inside this try; a bare return would carry it past the catch.
      return await streamOnce({
        ...options,
        onEvent(event) {
          hasSpoken = true;
          onEvent(event);
        },
      });
    } catch (error) {
      if (hasSpoken && error instanceof ServiceRefusal) {
        const words = error.failure.words || "没有说明原因";
        throw new ReplyFailure(`回复写到一半时，模型服务报告了错误：${words}`, { cause: error });
      }
      if (error instanceof ServiceRefusal) error.attempts = attempt;
      if (signal.aborted || hasSpoken || attempt === MAXIMUM_ATTEMPTS || !mayPass(error)) throw error;
      const rest = error instanceof ServiceRefusal ? error.failure.restMs : 0;
      // A rest given in the refusal outweighs a shorter delay, even a 0 from retryDelay, and is
      // then held against LONGEST_REST_MS instead of the 30 s budget.
      const delay = Math.max(retryDelay(attempt, waitedMs), rest);
      if (delay <= 0 || waitedMs + delay > (rest > 0 ? LONGEST_REST_MS : RETRY_BUDGET_MS)) throw error;
      waitedMs += delay;
      if (rest > 0) options.onRest?.(delay);
      console.warn(`[streamSSE] 首字节前出错，${delay}ms 后第 ${attempt} 次重试: ${(error as Error).message}`);
      // An abort during the pause rejects here, inside the catch, and so ends the call without
      // another attempt.
      await wait(delay, undefined, { signal });
    }
  }
}

async function streamOnce(options: ReplyStreamOptions): Promise<ReplyStep> {
  const { http, model, signal, onEvent } = options;
  const { adapter, provider, apiKey } = model;
  const request = withAccess(model, options.request);
  const loadingMs = loadingTimeMs(provider);
  // Relays that do not stream begin when the model has thought, and many services when somebody else's turn is over.
  const { answerTimeoutMs = loadingMs ?? 120_000, silenceTimeoutMs = loadingMs ?? 120_000 } = options;
  if (process.env["RIZIRO_DEBUG_REQUEST"]) console.info("[Request]", provider, "→", request.body.slice(0, 4000));
  // Separate from the caller's signal, so that readToEnd can drop this connection without aborting
  // anything else of the caller's.
  const lingering = new AbortController();
  const answer = await http.send({
    ...request,
    method: "POST",
    signal: AbortSignal.any([signal, lingering.signal]),
    answerTimeoutMs,
    silenceTimeoutMs,
  });
  const isTraced = Boolean(process.env["RIZIRO_DEBUG_SSE"]);
  const gatherer = createReplyGatherer();
  const read = adapter.openReader();
  const decoder = createEventDecoder((data) => {
    if (isTraced) console.info("[SSE]", withoutKey(data, apiKey).slice(0, 400));
    if (data === "[DONE]") return void gatherer.add({ type: "closed" });
    const said = parseObject(data);
    for (const event of said ? read(said) : []) if (gatherer.add(event)) onEvent(event);
  });
  // Stepped by hand, because leaving a for await loop calls return() on the iterator, and
  // readToEnd could then not read the rest.
  const pieces = answer.body[Symbol.asyncIterator]();
  try {
    while (!gatherer.isClosed) {
      const { done, value } = await pieces.next();
      if (done) {
        decoder.end();
        return gatherer.finish();
      }
      decoder.push(value);
    }
  } catch (error) {
    void pieces.return?.();
    // Silence after the answer began. A timeout in http.send comes before this try and stays an
    // HttpFailure.
    if (error instanceof HttpFailure && error.kind === "timeout") {
      throw new ReplyFailure(`流式响应空闲超过 ${silenceTimeoutMs}ms`, { cause: error });
    }
    throw error;
  }
  void readToEnd(pieces, () => lingering.abort());
  return gatherer.finish();
}

/** Once all has been read, the connection can serve the next request too. Nobody waits for that. */
async function readToEnd(pieces: AsyncIterator<Uint8Array>, giveUp: () => void): Promise<void> {
  // Cleared in the finally, so a body that ends within the second is not aborted afterwards.
  const timer = setTimeout(giveUp, 1000);
  try {
    while (!(await pieces.next()).done);
  } catch {
    // The reply is here; how the connection ends is all the same.
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Of the network failures only a cut connection is tried again; a timeout is not.
 */
function mayPass(error: unknown): boolean {
  if (error instanceof ServiceRefusal) return mayPassSoon(error.failure);
  return error instanceof HttpFailure && error.kind === "cut-off";
}
