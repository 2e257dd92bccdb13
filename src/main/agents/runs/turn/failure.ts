/** How a failure stands in the conversation. */
import type { TypedAgentError } from "@riziro/agent-core/contract";
import type { SDKAssistantMessage, SDKResultMessage, SDKSystemMessage } from "@riziro/shared/agent-messages";

/** A failure whose words are known where it happens. */
export class AgentRuntimeError extends Error {
  /**
   * The typed failure stays on the error for code that needs its code or actions; the error's
   * message is only the text for display.
   */
  constructor(readonly typed: TypedAgentError) {
    super(displayTextOf(typed));
  }
}

export function displayTextOf({ title, message }: Pick<TypedAgentError, "title" | "message">): string {
  // An empty title leaves the message alone, without a leading colon.
  return title ? `${title}: ${message}` : message;
}

/**
 * The message has no uuid, and its null parent places it in the main conversation rather than
 * under a tool call.
 */
export function errorMessageFor(typed: TypedAgentError): SDKAssistantMessage {
  const { code, title, message, details, canRetry, actions } = typed;
  return {
    type: "assistant",
    message: { content: [{ type: "text", text: displayTextOf(typed) }] },
    parent_tool_use_id: null,
    error: { message, errorType: code },
    _errorCode: code,
    _errorTitle: title,
    ...(details && { _errorDetails: details }),
    _errorCanRetry: canRetry,
    _errorActions: actions,
  };
}

export const interruptionRecord = (label: string): SDKSystemMessage => ({
  type: "system",
  subtype: "interruption_record",
  message: label,
});

/** Undefined when the result says that all went well. */
export function failureOfResult({ subtype, is_error, errors = [] }: SDKResultMessage): string | undefined {
  // A "success" that is flagged as an error still counts as a failure.
  if (subtype === "success" && !is_error) return undefined;
  // Blank entries are dropped, and if nothing remains the subtype is named instead, so a failure
  // never yields an empty text.
  return errors.filter((error) => error.trim()).join("\n") || `Agent stream ended with ${subtype}`;
}
