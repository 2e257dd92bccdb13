/**
 * While there is no way to a service, or it has too much to do, nobody has begun with a request, and nothing is lost by
 * waiting: a turn outlasts some minutes of that, whatever its runtime's library makes of a failed request.
 */
import { setTimeout as wait } from "node:timers/promises";
import { HttpFailure, type HttpAnswer, type HttpClient, type HttpRequest } from "@riziro/desktop/network";
import { startWatch } from "@riziro/shared";
import { FAILURES, mayPassSoon, ServiceRefusal } from "@riziro/shared/failures";
import type { RetryAttempt, RetryStatus } from "@riziro/shared/messages";
import { loadingTimeMs } from "@riziro/shared/providers";
import { firstRetryMs } from "../errors";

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

/** Limits count by the minute, or else by the day. */
const LONGEST_LIMIT_MS = 2 * 60_000;

/** The service would take the request later. */
class Overload extends Error {
  constructor(
    host: string,
    readonly refusal: ServiceRefusal,
  ) {
    const { status } = refusal.failure;
    super(`${host} 现在太忙${status ? ` (${status})` : ""}`);
  }
}

/** What is thrown for a refusal: an overload, when it is worth waiting for its end. */
function orOverload(error: unknown, host: string, model: string): unknown {
  if (!(error instanceof ServiceRefusal)) return error;
  const { failure } = error;
  const isWaitedFor = FAILURES[failure.kind].again === "for-minutes" && mayPassSoon(failure);
  return isWaitedFor && (served.has(model) || failure.restMs > 0) ? new Overload(host, error) : error;
}

/** Nothing was connected to: neither the service, nor the proxy on the way to it. */
export const isUnreached = (error: unknown): error is HttpFailure =>
  error instanceof HttpFailure &&
  (error.kind === "unreachable" || (error.kind === "proxy" && (error.cause as { code?: string })?.code !== undefined));

function longestWaitAfter(error: unknown): number {
  const { kind = "", restMs = 0 } = error instanceof Overload ? error.refusal.failure : {};
  if (kind === "too-fast" && !restMs) return LONGEST_LIMIT_MS;
  return error instanceof Overload || isUnreached(error) ? LONGEST_WAIT_MS : 0;
}

export interface Patience {
  /** Tries again while it fails for want of a way or of room, and tells the person. */
  outlast<Result>(attempt: () => Promise<Result>, signal?: AbortSignal): Promise<Result>;
  /** `line` throws what a service refuses. `modelAsked` is the same for all requests to one model. */
  clientOver(line: HttpClient, modelAsked: (request: HttpRequest) => string): HttpClient;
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
        const pause = error instanceof Overload ? Math.max(usual, error.refusal.failure.restMs) : usual;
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
    clientOver: (line, modelAsked) => ({
      ...line,
      async send(request) {
        const { host, origin } = new URL(request.url);
        const model = modelAsked(request);
        async function ask(): Promise<HttpAnswer> {
          try {
            const answer = await line.send(request);
            answered.add(origin);
            served.add(model);
            return answer;
          } catch (error) {
            if (error instanceof ServiceRefusal) answered.add(origin);
            throw orOverload(error, host, model);
          }
        }
        let first: Promise<HttpAnswer> | undefined;
        try {
          if (!answered.has(origin)) {
            first = ask();
            await first.catch((error: unknown) => {
              if (!(error instanceof Overload)) throw error;
            });
          }
          return await outlast(() => {
            const asked = first ?? ask();
            first = undefined;
            return asked;
          }, request.signal);
        } catch (error) {
          throw error instanceof Overload ? error.refusal : error;
        }
      },
    }),
  };
}
