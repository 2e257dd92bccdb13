/** The one place that reads out of a runtime's or a provider's words what has failed. All others ask for the code. */
import { accountRefusalIn } from "@riziro/shared/account";
import { isContentRefused, isEmptyAccount, isPromptTooLong, isThinkingSignatureError } from "@riziro/shared/failures";
import { SIGN_IN_AGAIN } from "@riziro/shared/providers";
import { extractHttpStatus, isNetworkFailureText, isProviderBusyText, isServiceErrorText } from "./failure-texts";
import { isUnanswered } from "./unanswered";

interface Failure {
  kind: string;
  /** As it came. */
  said: string;
  /** What was said, without the kind in front. */
  text: string;
  status: number;
}

const says =
  (pattern: RegExp) =>
  ({ text }: Failure) =>
    pattern.test(text);

/** Such failures happen on this machine, whatever their words have in common with those of a network. */
export const DISK_FULL = /\b(?:ENOSPC|EDQUOT)\b/;
export const PROGRAM_KILLED = /process terminated by signal/;
/** In pi's words, with the minutes until there is more. */
export const PLAN_USED_UP = /hit your ChatGPT usage limit(?:.*~(\d+) min)?/;

/** For a request that a gateway has given up, in words that no library takes for a reason to repeat it. */
export const GATEWAY_GAVE_UP = "网关没有等到模型的回答就断开了。再发一次可能会再次计费";

/** What a service that is too busy for longer than anybody waits is said to have answered. */
export const askingForRest = (ms: number) => `模型服务要求 ${Math.ceil(ms / 1000)} 秒后再试`;
export const REST_ASKED = /要求 (\d+) 秒后再试/;

/** The first that fits decides, so the telling signs stand before the vague ones. */
const RULES = [
  ["unknown_error", ({ said }) => DISK_FULL.test(said) || PROGRAM_KILLED.test(said)],
  // A service that was not reached may have a name that looks like another sign.
  ["network_error", ({ said }) => isUnanswered(said)],
  ["thinking_signature_invalid", ({ said }) => isThinkingSignatureError(said)],
  ["service_error", ({ said }) => said.includes(GATEWAY_GAVE_UP)],
  ["agent_runtime_not_found", says(/agent_runtime_not_found|runtime (?:is )?not (?:installed|found)/i)],
  ["empty_output", ({ kind }) => kind === "empty_output"],
  ["account_signed_out", ({ said }) => accountRefusalIn(said)?.code === "account_signed_out"],
  ["insufficient_credits", ({ said }) => accountRefusalIn(said)?.code === "insufficient_credits"],
  ["login_expired", ({ said }) => said.endsWith(SIGN_IN_AGAIN)],
  // "API Error" is how a library begins every failure; it says nothing of a key.
  ["invalid_api_key", says(/api(?! error).*key|unauthorized|authentication|invalid.*credential/i)],
  ["invalid_api_key", ({ said, status }) => status === 401 || said.includes(SIGN_IN_AGAIN)],
  // Many providers say this with status 429.
  ["billing_error", ({ text, status }) => isEmptyAccount(text) || status === 402],
  ["rate_limited", ({ text, status }) => /rate.?limit/i.test(text) || PLAN_USED_UP.test(text) || status === 429],
  ["rate_limited", says(REST_ASKED)],
  ["prompt_too_long", ({ text }) => isPromptTooLong(text)],
  ["content_refused", ({ said, status }) => status < 500 && status !== 429 && isContentRefused(said)],
  ["service_error", ({ said }) => isServiceErrorText(said)],
  ["network_error", ({ said }) => isNetworkFailureText(said)],
  ["provider_error", ({ text, status }) => /overloaded/i.test(text) || status === 529],
  [
    "service_unavailable",
    ({ text, status }) => /service\s+(?:temporarily\s+)?unavailable/i.test(text) || status === 503,
  ],
  // A number in the words of a refused request ("at most 512") is no status.
  ["service_error", ({ text, status }) => (status ? status >= 500 : /\b5\d\d\b/.test(text))],
  ["service_error", says(/request could not be completed/i)],
  ["provider_error", ({ text }) => isProviderBusyText(text)],
  ["invalid_request", says(/invalid request|bad request|400|schema|validation/i)],
  ["network_error", says(/network|fetch|socket|terminated|ECONNRESET/i)],
  ["invalid_model", says(/model/i)],
] as const satisfies readonly (readonly [string, (failure: Failure) => boolean])[];

export type AgentErrorCode = (typeof RULES)[number][0];

export function classifyFailure(said: string, kind = ""): AgentErrorCode {
  const failure = { kind, said, text: `${kind}\n${said}`, status: extractHttpStatus(said) ?? 0 };
  return RULES.find(([, fits]) => fits(failure))?.[0] ?? "unknown_error";
}
