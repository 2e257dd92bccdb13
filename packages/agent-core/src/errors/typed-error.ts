/*
 * Turns a failure into what the person is shown: a title, a message and the actions that lead on
 * from it. Both entry points classify the failure first and end in typedError, which reads title
 * and retry rule from one table and then chooses the actions. They differ in the message: one
 * keeps the sentence it was given, the other has it written from the raw text and the code.
 */
import { ACCOUNT_TITLES } from "@riziro/shared/account";
import { THINKING_SIGNATURE_ERROR } from "@riziro/shared/agent-messages";
import { FAILURE_TITLES } from "@riziro/shared/failures";
import type { TypedAgentError } from "../contract";
import { classifyFailure, PROGRAM_KILLED, type AgentErrorCode } from "./error-code";
import { CHECK_CHANNEL, friendlyErrorMessage } from "./friendly-message";

/**
 * The record spans all of AgentErrorCode, so a new code does not compile until it has a row here.
 */
const CODES: Record<AgentErrorCode, readonly [title: string, canRetry: boolean]> = {
  invalid_api_key: [FAILURE_TITLES.invalid_api_key, true],
  billing_error: [FAILURE_TITLES.billing_error, false],
  account_signed_out: [ACCOUNT_TITLES.account_signed_out, true],
  insufficient_credits: [ACCOUNT_TITLES.insufficient_credits, true],
  rate_limited: [FAILURE_TITLES.rate_limited, true],
  prompt_too_long: ["上下文过长", false],
  invalid_request: [FAILURE_TITLES.invalid_request, false],
  service_unavailable: [FAILURE_TITLES.service_unavailable, true],
  service_error: ["服务错误", true],
  provider_error: ["服务繁忙", true],
  empty_output: ["模型未生成回复", true],
  network_error: [FAILURE_TITLES.network_error, true],
  invalid_model: ["模型不可用", false],
  agent_runtime_not_found: ["Agent 核心未就绪", false],
  thinking_signature_invalid: [THINKING_SIGNATURE_ERROR.title, true],
  unknown_error: ["Agent 执行失败", false],
};

const NEW_SESSION = { key: "n", label: "在新对话继续", action: "retry_in_new_session" };
const RETRY = { key: "r", label: "重试", action: "retry" };
const SELECT_MODEL = { key: "m", label: "重新选择模型", action: "select_model" };
const SETTINGS = { key: "s", label: "设置", action: "settings" };
/** Both lead into the settings, and not to a channel, where the person has nothing to mend. */
const OF_ACCOUNT: Partial<Record<AgentErrorCode, typeof SETTINGS>> = {
  account_signed_out: { key: "a", label: "登录团队账号", action: "open_account" },
  insufficient_credits: { key: "c", label: "查看额度", action: "open_credits" },
};
/**
 * Shares its key with the action for insufficient_credits. The two never meet, since this one is
 * added for prompt_too_long alone.
 */
const COMPACT = { key: "c", label: "压缩上下文", action: "compact" };

/** `kind` is the runtime's own name for the failure, or empty. */
export function mapSDKErrorToTypedError(kind: string, message: string, raw?: string): TypedAgentError {
  return typedError(classifyFailure(kind, message, raw), message, raw);
}

/** From the raw text of a failure to what the person reads, in one step. */
export function describeFailure(raw: string, kind = ""): TypedAgentError {
  const code = classifyFailure(kind, raw);
  return typedError(code, friendlyErrorMessage(raw, code), raw);
}

function typedError(code: AgentErrorCode, message: string, raw: string | undefined): TypedAgentError {
  const [title, mayPass] = CODES[code];
  // A raw text that matches PROGRAM_KILLED allows a retry even where the table says no, as for
  // unknown_error.
  const canRetry = mayPass || PROGRAM_KILLED.test(raw ?? "");
  const isSignature = code === THINKING_SIGNATURE_ERROR.code;
  // The wording decides here: a message that loses the text of CHECK_CHANNEL leads to the settings
  // instead of the model choice. Account codes override either.
  const usualWayOut = isSignature ? NEW_SESSION : message.includes(CHECK_CHANNEL) ? SELECT_MODEL : SETTINGS;
  const wayOut = OF_ACCOUNT[code] ?? usualWayOut;
  return {
    code,
    title,
    message: isSignature ? THINKING_SIGNATURE_ERROR.message : message,
    actions: [wayOut, ...(canRetry ? [RETRY] : []), ...(code === "prompt_too_long" ? [COMPACT] : [])],
    canRetry,
    ...(raw !== undefined && { originalError: raw }),
  };
}
