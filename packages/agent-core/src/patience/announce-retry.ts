import type { RetryAttempt, RetryStatus } from "@riziro/shared/messages";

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
