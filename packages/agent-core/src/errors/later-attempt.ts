/** Work that nobody watches is tried again later when its provider does not answer, each time after a longer rest. */
import type { SDKMessage } from "@riziro/shared/agent-messages";

const PASSING_FAILURES = ["rate_limited", "network_error", "service_error", "service_unavailable", "provider_error"];
const REST_MS = [60_000, 300_000, 900_000] as const;

/** The same turn may go well a while later. */
export function hasFailedForNow(messages: readonly SDKMessage[]): boolean {
  const code = messages.findLast((message) => message._errorCode)?._errorCode;
  return code !== undefined && PASSING_FAILURES.includes(code);
}

/** How long to rest before the attempt with this number, which begins at 1; undefined when it is time to give up. */
export function restBeforeAttempt(attempt: number, random = Math.random): number | undefined {
  const rest = REST_MS[attempt - 1];
  return rest && Math.round(rest * (0.8 + 0.4 * random()));
}
