/*
 * Recognises log lines of an older shape and turns them into today's messages. The check comes
 * first, since the conversion takes the shape for granted. The role decides the result, and each
 * result is marked as legacy and keeps its time.
 */
import type { SDKAssistantMessage, SDKErrorAction, SDKMessage } from "./sdk-message";

/** A message as logs held it before they held the runtimes' own messages. Moved Chat conversations still come so. */
export interface LegacyMessage {
  role: string;
  content?: string;
  createdAt?: number;
  model?: string;
  errorCode?: string;
  errorTitle?: string;
  errorDetails?: string[];
  errorCanRetry?: boolean;
  errorActions?: SDKErrorAction[];
}

/**
 * The missing `type` is what tells an older line apart: a message that has both a role and a type
 * is not one.
 */
export function isLegacyMessage(value: unknown): value is LegacyMessage {
  return (
    typeof value === "object" &&
    value !== null &&
    "role" in value &&
    typeof value.role === "string" &&
    !("type" in value)
  );
}

export function upgradeLegacyMessage(legacy: LegacyMessage): SDKMessage {
  const { role, content = "", createdAt } = legacy;
  const common = { _legacy: true, _createdAt: createdAt } as const;
  const text = { type: "text", text: content } as const;
  if (role === "user") return { type: "user", message: { content: [text] }, parent_tool_use_id: null, ...common };
  // Any other role, "tool" for example, becomes an init message, and its text is dropped.
  if (role !== "assistant" && role !== "status") return { type: "system", subtype: "init", ...common };

  const reply: SDKAssistantMessage = {
    type: "assistant",
    message: { content: [text], ...(role === "assistant" && { model: legacy.model }) },
    parent_tool_use_id: null,
    ...common,
  };
  if (role === "assistant") return reply;
  // A status is a reply with an error on top, so its text stands twice: as content and as the
  // error's message.
  return {
    ...reply,
    error: { message: content, errorType: legacy.errorCode },
    _errorCode: legacy.errorCode,
    _errorTitle: legacy.errorTitle,
    _errorDetails: legacy.errorDetails,
    _errorCanRetry: legacy.errorCanRetry,
    _errorActions: legacy.errorActions,
  };
}
