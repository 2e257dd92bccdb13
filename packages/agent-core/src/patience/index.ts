/**
 * While there is no way to a service, or it has too much to do, nobody has begun with a request, and nothing is lost by
 * waiting: a turn outlasts some minutes of that, whatever its runtime's library makes of a failed request.
 */
import { setTimeout as wait } from "node:timers/promises";
import { formAnswer, HttpFailure, type HttpAnswer, type HttpClient, type HttpRequest } from "@riziro/desktop/network";
import { startWatch } from "@riziro/shared";
import type { RetryAttempt, RetryStatus } from "@riziro/shared/messages";
import { loadingTimeMs } from "@riziro/shared/providers";
import { firstRetryMs, isRetryableProviderError } from "../errors";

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

/** Whose address is right. Whoever has never answered may not exist. */
const answered = new Set<string>();
/** Models that have answered before. A relay may never get the others, and its refusal is told at once. */
const served = new Set<string>();

const TOO_MANY = 429;
/** Not 504: then somebody has begun with the request, and may ask to be paid for each repetition. */
const OVERLOADED = [TOO_MANY, 502, 503, 529];
/** Limits count by the minute, or else by the day. */
const LONGEST_LIMIT_MS = 2 * 60_000;
/** Of a subscription, which has more in some hours. */
const USED_UP = /usage_limit/;
const MOST_REFUSAL_BYTES = 64 * 1024;

/** The service would take the request later. */
class Overload extends Error {
  constructor(
    host: string,
    readonly answer: HttpAnswer,
  ) {
    super(`${host} 现在太忙 (${answer.status})`);
  }
}

async function orOverload(answer: HttpAnswer, host: string, model: string): Promise<HttpAnswer> {
  if (answer.status < 300) served.add(model);
  if (!served.has(model) || !OVERLOADED.includes(answer.status)) return answer;
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of answer.body) {
    pieces.push(piece);
    if ((bytes += piece.length) > MOST_REFUSAL_BYTES) break;
  }
  const again = () =>
    formAnswer(
      answer,
      (async function* () {
        yield* pieces;
      })(),
    );
  const { text } = await again().readText(MOST_REFUSAL_BYTES);
  const isPassing = !USED_UP.test(text) && isRetryableProviderError(`HTTP ${answer.status} ${text}`);
  if (isPassing) throw new Overload(host, again());
  return again();
}

/** Nothing was connected to: neither the service, nor the proxy on the way to it. */
export const isUnreached = (error: unknown): error is HttpFailure =>
  error instanceof HttpFailure &&
  (error.kind === "unreachable" || (error.kind === "proxy" && (error.cause as { code?: string })?.code !== undefined));

export async function outlastOutage<Result>(
  attempt: () => Promise<Result>,
  { signal, onRetry }: { signal?: AbortSignal | undefined; onRetry?: ((status: RetryStatus) => void) | undefined } = {},
): Promise<Result> {
  const elapsed = startWatch();
  const isWorthWaiting = (error: unknown): error is Error =>
    error instanceof Overload
      ? elapsed() < (error.answer.status === TOO_MANY ? LONGEST_LIMIT_MS : LONGEST_WAIT_MS)
      : isUnreached(error) && elapsed() <= LONGEST_WAIT_MS;
  for (let count = 1; ; count++) {
    try {
      const result = await attempt();
      if (count > 1) onRetry?.({ status: "cleared" });
      return result;
    } catch (error) {
      if (signal?.aborted || count === MOST_ATTEMPTS || !isWorthWaiting(error)) throw error;
      const pause = firstRetryMs(1_000) * Math.min(2 ** (count - 1), LONGEST_PAUSE);
      const reason = `${error.message}。恢复后会自动继续`;
      const delaySeconds = pause / 1000;
      const errorCode = error instanceof Overload ? "service_unavailable" : "network_error";
      const why = { reason, errorCode, errorMessage: error.message };
      const attempted = { attempt: count, timestamp: Date.now(), ...why, delaySeconds };
      announceRetry(onRetry, MOST_ATTEMPTS, attempted);
      await wait(pause, undefined, { signal });
    }
  }
}

interface Patience {
  /** The same for all requests to one model of one service. */
  modelAsked(request: HttpRequest): string;
  onRetry?: ((status: RetryStatus) => void) | undefined;
}

export function patientClient(http: HttpClient, { modelAsked, onRetry }: Patience): HttpClient {
  return {
    ...http,
    async send(request) {
      const { host, origin } = new URL(request.url);
      const send = async () => orOverload(await http.send(request), host, modelAsked(request));
      const isKnown = answered.has(origin);
      try {
        const answer = await (isKnown ? outlastOutage(send, { signal: request.signal, onRetry }) : send());
        answered.add(origin);
        return answer;
      } catch (error) {
        if (error instanceof Overload) return error.answer;
        throw error;
      }
    },
  };
}
