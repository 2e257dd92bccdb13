/**
 * While there is no way to a service, a request has reached nobody, and nothing is lost by waiting: a turn outlasts some
 * minutes without a network, whatever its runtime's library makes of a failed request.
 */
import { setTimeout as wait } from "node:timers/promises";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { startWatch } from "@riziro/shared";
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

/** Whose address is right. Whoever has never answered may not exist. */
const answered = new Set<string>();

/** Nothing was connected to: neither the service, nor the proxy on the way to it. */
export const isUnreached = (error: unknown): error is HttpFailure =>
  error instanceof HttpFailure &&
  (error.kind === "unreachable" || (error.kind === "proxy" && (error.cause as { code?: string })?.code !== undefined));

export async function outlastOutage<Result>(
  attempt: () => Promise<Result>,
  { signal, onRetry }: { signal?: AbortSignal | undefined; onRetry?: ((status: RetryStatus) => void) | undefined } = {},
): Promise<Result> {
  const elapsed = startWatch();
  for (let count = 1; ; count++) {
    try {
      const result = await attempt();
      if (count > 1) onRetry?.({ status: "cleared" });
      return result;
    } catch (error) {
      if (!isUnreached(error) || signal?.aborted || count === MOST_ATTEMPTS || elapsed() > LONGEST_WAIT_MS) throw error;
      const pause = firstRetryMs(1_000) * Math.min(2 ** (count - 1), LONGEST_PAUSE);
      const reason = `${error.message}。恢复后会自动继续`;
      const delaySeconds = pause / 1000;
      const why = { reason, errorCode: "network_error", errorMessage: error.message };
      const attempted = { attempt: count, timestamp: Date.now(), ...why, delaySeconds };
      announceRetry(onRetry, MOST_ATTEMPTS, attempted);
      await wait(pause, undefined, { signal });
    }
  }
}

export function patientClient(http: HttpClient, onRetry?: (status: RetryStatus) => void): HttpClient {
  return {
    ...http,
    async send(request) {
      const { origin } = new URL(request.url);
      const send = () => http.send(request);
      const answer = await (answered.has(origin) ? outlastOutage(send, { signal: request.signal, onRetry }) : send());
      answered.add(origin);
      return answer;
    },
  };
}
