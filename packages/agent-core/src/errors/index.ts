// A provider fails in the same ways whichever runtime asks it, so both read its failures here.
import { isThinkingSignatureError } from "@riziro/shared/agent-messages";
import type { RuntimeErrorHelpers } from "../contract";
import { extractErrorDetails } from "./error-details";
import { isPromptTooLongError } from "./failure-texts";
import { friendlyErrorMessage } from "./friendly-message";
import { mapSDKErrorToTypedError } from "./typed-error";

export type { AgentErrorCode } from "./error-code";
export { extractErrorDetails } from "./error-details";
export * from "./failure-texts";
export { hasFailedForNow, restBeforeAttempt } from "./later-attempt";
export { firstRetryMs, isRetryableProviderError } from "./retry-rule";
export { describeFailure } from "./typed-error";

export const errorHelpers: RuntimeErrorHelpers = {
  friendlyErrorMessage,
  isPromptTooLongError,
  isThinkingSignatureError,
  mapSDKErrorToTypedError,
  extractErrorDetails,
};
