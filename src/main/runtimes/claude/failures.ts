/*
 * Turns what goes wrong around the Claude SDK into errors the rest of the program can show or act
 * on. A failed request becomes a typed error, for which a failure seen by the host's network
 * client counts more than the SDK's own message. A lost session is recognised from a result and
 * expressed as an error with the code `session_not_found`, which the explanation of start failures
 * passes on untouched. Nothing is remembered between calls.
 */
import type { SDKAssistantMessage, SDKResultMessage } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest, TypedAgentError } from "@riziro/agent-core/contract";
import { describeFailure, extractErrorDetails } from "@riziro/agent-core/errors";
import type { HttpFailure } from "@riziro/desktop/network";

/** What the program sends beside its own sentence about a failed request, which names the relay as the provider. */
interface RequestFailure {
  api_error?: string;
  api_error_status?: number;
  api_error_params?: { server_message?: string };
}

export function describeFailedRequest(
  message: SDKAssistantMessage & RequestFailure,
  connection: HttpFailure | undefined,
): TypedAgentError {
  if (connection) {
    // The text only serves to classify the failure; its message is replaced below. A cause with
    // code `ECONNRESET` gives `Connection error: ECONNRESET`, and without a code the kind stands
    // in.
    const failure = describeFailure(
      `Connection error: ${(connection.cause as { code?: string } | undefined)?.code ?? connection.kind}`,
    );
    // The host's client knows better what went wrong, and with whom: the provider or the proxy.
    const advice = connection.kind === "cut-off" || connection.kind === "timeout" ? "，请检查网络后重试" : "";
    return { ...failure, message: connection.message + advice };
  }
  const { api_error_status: status, api_error_params: { server_message: words } = {} } = message;
  const sentence = extractErrorDetails({ content: message.message.content }).originalError;
  // Status and server words are used only together: 529 with `busy` gives `API Error: 529 busy`.
  // If either is missing, the sentence from the message's content stands.
  const raw = status && words ? `API Error: ${status} ${words}` : sentence;
  return describeFailure(message.api_error === "connection_failed" ? `Connection error: ${raw}` : raw, message.error);
}

export function isLostSession(result: SDKResultMessage): boolean {
  // Goes first because a success has no `errors` list to search.
  if (result.subtype === "success") return false;
  return (
    result.startup_failure_reason === "resume_target_not_found" ||
    result.errors.some((error) => /No conversation found with session ID|requires a valid session ID/i.test(error))
  );
}

/**
 * The wording matches the pattern in `isLostSession`, and the code is what `explainStartFailure`
 * looks for. Change them together.
 */
export function lostSession({ resume }: AgentQueryRequest): Error {
  return Object.assign(new Error(`No conversation found with session ID: ${resume?.runtimeSessionId}`), {
    code: "session_not_found",
  });
}

/** For a program that never started, or ended without a result. */
export function explainStartFailure(error: unknown, errorOutput = ""): unknown {
  if (!(error instanceof Error) || (error as NodeJS.ErrnoException).code === "session_not_found") return error;
  // Judged by the message alone. The original error is kept as the cause, since the new text drops
  // its details.
  if (/Cannot find (?:package|module)|binary .*not found|executable not found/i.test(error.message)) {
    return new Error("Claude 运行时没有安装完整，请重新安装 Riziro，或改用 Pi 运行时（agent runtime not installed）", {
      cause: error,
    });
  }
  // Logged only for failures left unexplained, which are returned as they came.
  if (errorOutput) console.warn(`[Claude 适配器] 执行进程的错误输出: ${errorOutput}`);
  return error;
}
