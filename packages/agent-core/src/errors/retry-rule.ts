/** When a failed request, or a whole turn, is worth another attempt. */
import { FAILURES, mayPassSoon } from "@riziro/shared/failures";
import type { RunCompletion } from "@riziro/shared/messages";
import { classifyFailure, serviceFailureIn } from "./error-code";

/** How long to wait before the first repetition. `RIZIRO_RETRY_BASE_MS` is for tests, which need not wait. */
export const firstRetryMs = (usual: number): number => Number(process.env["RIZIRO_RETRY_BASE_MS"]) || usual;

/** Whether the same request may succeed a moment later. `raw` is the failure as it came, without advice of ours. */
export function isRetryableProviderError(raw: string): boolean {
  const code = classifyFailure(raw);
  if (code === "network_error") return true;
  const failure = serviceFailureIn(raw);
  return failure !== undefined && FAILURES[failure.kind].turn === code && mayPassSoon(failure);
}

const PASSING_FAILURES: readonly unknown[] = [
  "network_error",
  ...Object.values(FAILURES).flatMap(({ turn, passes }) => (passes ? turn : [])),
];
const REST_MS = [60_000, 300_000, 900_000] as const;

/** What a run that failed has failed of. */
export const errorCodeOf = ({ errorCode, messages }: Pick<RunCompletion, "errorCode" | "messages">) =>
  // Earlier versions of a Core say it only with the message.
  errorCode ?? messages.findLast((message) => message._errorCode)?._errorCode;

/** The same turn may go well a while later. */
export const hasFailedForNow = (completion: Parameters<typeof errorCodeOf>[0]): boolean =>
  PASSING_FAILURES.includes(errorCodeOf(completion));

/**
 * Work that nobody watches is tried again later, each time after a longer rest: how long before the attempt with this
 * number, which begins at 1. Undefined when it is time to give up.
 */
export function restBeforeAttempt(attempt: number, random = Math.random): number | undefined {
  const rest = REST_MS[attempt - 1];
  return rest && Math.round(rest * (0.8 + 0.4 * random()));
}
