/**
 * While there is no way to a service, or it has too much to do, nobody has begun with a request, and nothing is lost by
 * waiting: a turn outlasts some minutes of that, whatever its runtime's library makes of a failed request.
 */
import { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { formAnswer, HttpFailure, type HttpAnswer, type HttpClient, type HttpRequest } from "@riziro/desktop/network";
import { startWatch } from "@riziro/shared";
import type { RetryAttempt, RetryStatus } from "@riziro/shared/messages";
import { loadingTimeMs } from "@riziro/shared/providers";
import { askingForRest, firstRetryMs, isRetryableProviderError } from "../errors";

/** Told before the wait and not after it: the person reads why there is one, and how long it takes. */
export function announceRetry(
  tell: ((status: RetryStatus) => void) | undefined,
  maxAttempts: number,
  attemptData: RetryAttempt,
): void {
  const { attempt, delaySeconds, reason } = attemptData;
  tell?.({ status: "starting", attempt, maxAttempts, delaySeconds, reason });
  tell?.({ status: "attempt", attemptData });
}

/** Claude's program gives up on a request after ten. */
export const LONGEST_WAIT_MS = 8 * 60_000;
/** A model may think this long without a word. */
const LONGEST_SILENCE_MS = 300_000;
const MOST_ATTEMPTS = 36;
const LONGEST_PAUSE = 16;

/**
 * After so long a reply has lost its way, and is asked for anew. `RIZIRO_LONGEST_SILENCE_MS` is for tests, which need not
 * wait.
 */
export const longestSilenceMs = (provider: string): number =>
  Number(process.env["RIZIRO_LONGEST_SILENCE_MS"]) || (loadingTimeMs(provider) ?? LONGEST_SILENCE_MS);

/** Services that have answered before, so their addresses are right. One that has never answered may not exist. */
const answered = new Set<string>();
/** Models that have answered before. A relay may never get the others, and its refusal is told at once. */
const served = new Set<string>();

const TOO_MANY = 429;
/** Not 504: then somebody has begun with the request, and may ask to be paid for each repetition. */
const OVERLOADED = [TOO_MANY, 502, 503, 529];
/** Limits count by the minute, or else by the day. */
const LONGEST_LIMIT_MS = 2 * 60_000;
/** The quota of a subscription is used up, and there is more only in some hours. */
const USED_UP = /usage_limit/;

/** The service would take the request later. */
class Overload extends Error {
  constructor(
    host: string,
    readonly answer: HttpAnswer,
    /** How long it wants to be left alone, as far as it says so. */
    readonly restMs: number,
  ) {
    super(`${host} 现在太忙 (${answer.status})`);
  }
}

async function orOverload(answer: HttpAnswer, host: string, model: string): Promise<HttpAnswer> {
  if (answer.status < 300) served.add(model);
  if (!OVERLOADED.includes(answer.status)) return answer;
  const { "retry-after": rest, ...headers } = answer.headers;
  const restMs = 1000 * Number(rest) || 0;
  if (!served.has(model) && restMs <= 0) return answer;
  const { text } = await answer.readText(Infinity);
  if (USED_UP.test(text) || !isRetryableProviderError(`HTTP ${answer.status} ${text}`)) return answer;
  // The service's wish is heeded here, and the runtime's library is not to wait once more.
  throw new Overload(host, formAnswer({ ...answer, headers }, answer.body), restMs);
}

/** Nothing was connected to: neither the service, nor the proxy on the way to it. */
export const isUnreached = (error: unknown): error is HttpFailure =>
  error instanceof HttpFailure &&
  (error.kind === "unreachable" || (error.kind === "proxy" && (error.cause as { code?: string })?.code !== undefined));

function longestWaitAfter(error: unknown): number {
  if (error instanceof Overload && error.answer.status === TOO_MANY && !error.restMs) return LONGEST_LIMIT_MS;
  return error instanceof Overload || isUnreached(error) ? LONGEST_WAIT_MS : 0;
}

/** In a form that no library repeats. */
function refuseUntil({ restMs }: Overload): HttpAnswer {
  const error = { type: "invalid_request_error", message: askingForRest(restMs) };
  const body = Buffer.from(JSON.stringify({ type: "error", error }));
  const headers = { "content-type": "application/json", "x-should-retry": "false" };
  return formAnswer({ status: 425, headers }, Readable.from([body]));
}

export interface Patience {
  /** Tries again while it fails for want of a way or of room, and tells the person. */
  outlast<Result>(attempt: () => Promise<Result>, signal?: AbortSignal): Promise<Result>;
  /** `http` gives refusals that can be read more than once. `modelAsked` is the same for all requests to one model. */
  clientOver(http: HttpClient, modelAsked: (request: HttpRequest) => string): HttpClient;
}

/** For all requests of one turn. */
export function createPatience(onRetry?: (status: RetryStatus) => void): Patience {
  /** Since when nothing has worked. The runtimes' libraries go on asking, and do not begin a new wait with that. */
  let trouble: (() => number) | undefined;

  async function outlast<Result>(attempt: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    let elapsed: typeof trouble;
    for (let count = 1; ; count++) {
      try {
        const result = await attempt();
        trouble = undefined;
        if (count > 1) onRetry?.({ status: "cleared" });
        return result;
      } catch (error) {
        const longestWait = longestWaitAfter(error);
        if (signal?.aborted || count === MOST_ATTEMPTS || !longestWait) throw error;
        elapsed ??= trouble ??= startWatch();
        const usual = firstRetryMs(1_000) * Math.min(2 ** (count - 1), LONGEST_PAUSE);
        const pause = error instanceof Overload ? Math.max(usual, error.restMs) : usual;
        if (elapsed() + pause > longestWait) throw error;
        const { message: errorMessage } = error as Error;
        const errorCode = error instanceof Overload ? "service_unavailable" : "network_error";
        const why = { reason: `${errorMessage}。恢复后会自动继续`, errorCode, errorMessage };
        const delaySeconds = pause / 1000;
        announceRetry(onRetry, MOST_ATTEMPTS, { attempt: count, timestamp: Date.now(), ...why, delaySeconds });
        await wait(pause, undefined, { signal });
      }
    }
  }

  return {
    outlast,
    clientOver: (http, modelAsked) => ({
      ...http,
      async send(request) {
        const { host, origin } = new URL(request.url);
        let first = answered.has(origin) ? undefined : await http.send(request);
        answered.add(origin);
        async function send(): Promise<HttpAnswer> {
          const answer = first ?? (await http.send(request));
          first = undefined;
          return orOverload(answer, host, modelAsked(request));
        }
        try {
          return await outlast(send, request.signal);
        } catch (error) {
          if (!(error instanceof Overload)) throw error;
          return error.restMs > 1000 * LONGEST_PAUSE ? refuseUntil(error) : error.answer;
        }
      },
    }),
  };
}
