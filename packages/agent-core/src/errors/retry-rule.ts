import { classifyFailure, type AgentErrorCode } from "./error-code";
import { extractHttpStatus, isNetworkFailureText, isProviderBusyText, isServiceErrorText } from "./failure-texts";

/** Asking again changes nothing, whatever else the text says. */
const LASTING: readonly AgentErrorCode[] = [
  "invalid_api_key",
  "account_signed_out",
  "insufficient_credits",
  "billing_error",
  "prompt_too_long",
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
  if (status === 403 || LASTING.includes(classifyFailure("", raw))) return false;
  // A number in the words of a refused request ("at most 512") is no status.
  if (status ? status === 429 || status >= 500 : /\b5\d\d\b/.test(raw)) return true;
  return PASSING.test(raw) || isProviderBusyText(raw) || isNetworkFailureText(raw) || isServiceErrorText(raw);
}
