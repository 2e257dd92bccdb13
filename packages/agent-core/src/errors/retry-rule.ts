/** When a failed request, or a whole turn, is worth another attempt. */
import type { RunCompletion } from "@riziro/shared/messages";
import { classifyFailure, type AgentErrorCode } from "./error-code";
import { extractHttpStatus, isNetworkFailureText, isProviderBusyText, isServiceErrorText } from "./failure-texts";

/** Asking again changes nothing, whatever else the text says. */
const LASTING: readonly AgentErrorCode[] = [
  "invalid_api_key",
  "login_expired",
  "account_signed_out",
  "insufficient_credits",
  "billing_error",
  "prompt_too_long",
  "content_refused",
  "thinking_signature_invalid",
  "agent_runtime_not_found",
];

const PASSING =
  /context_management|overloaded|too many requests|rate.?limit|temporarily unavailable|service unavailable|request could not be completed/i;

/** How long to wait before the first repetition. `RIZIRO_RETRY_BASE_MS` is for tests, which need not wait. */
export const firstRetryMs = (usual: number): number => Number(process.env["RIZIRO_RETRY_BASE_MS"]) || usual;

/** Whether the same request may succeed a moment later. `raw` is the failure as it came, without advice of ours. */
export function isRetryableProviderError(raw: string): boolean {
  const status = extractHttpStatus(raw);
  if (status === 403 || LASTING.includes(classifyFailure(raw))) return false;
  // A number in the words of a refused request ("at most 512") is no status.
  if (status ? status === 429 || status >= 500 : /\b5\d\d\b/.test(raw)) return true;
  return PASSING.test(raw) || isProviderBusyText(raw) || isNetworkFailureText(raw) || isServiceErrorText(raw);
}

const PASSING_FAILURES: readonly unknown[] = [
  "rate_limited",
  "network_error",
  "service_error",
  "service_unavailable",
  "provider_error",
] satisfies AgentErrorCode[];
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
