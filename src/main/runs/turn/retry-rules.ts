/**
 * The runtimes repeat a failed request themselves, where they can go on in place. A whole attempt is repeated only for
 * a passing failure that they left alone.
 */
const PASSING_FAILURE =
  /\b(?:502|503|529)\b|overloaded|too many requests|rate.?limit|temporarily unavailable|service unavailable|request could not be completed|ECONNRESET|ETIMEDOUT|ENOTFOUND|EAI_AGAIN/i;
/** Asking again changes nothing, whatever else the text says. */
const REFUSED = /\b40[123]\b/;

export const RETRY_DELAYS_MS = [1000, 2000, 4000] as const;

export function isRetryableRuntimeError(text: string): boolean {
  return PASSING_FAILURE.test(text) && !REFUSED.test(text);
}
