// A provider fails in the same ways whichever runtime asks it, so both read its failures here.
export { describeFailure, failureOf } from "./describe-failure";
export { extractErrorDetails } from "./error-details";
export { isNetworkFailureText } from "./failure-texts";
export { errorCodeOf, firstRetryMs, hasFailedForNow, isRetryableProviderError, restBeforeAttempt } from "./retry-rule";
export { wordsForLibrary } from "./unanswered";
