import { isLegacyMessage, upgradeLegacyMessage, type SDKMessage } from "@riziro/shared/agent-messages";
import type { PayloadCodec, PayloadIssue } from "../blobs";

export interface StoredMessage {
  /** Undefined when the line cannot be read. */
  message: SDKMessage | undefined;
  isLegacy: boolean;
  issues: PayloadIssue[];
}

/** A line of a session's log, also in the form that older logs have. */
export function readStoredMessage(codec: PayloadCodec<SDKMessage>, sessionId: string, line: string): StoredMessage {
  const { message, issues } = codec.parseStored({ kind: "agent", id: sessionId }, line);
  if (!message && issues[0]?.code === "INVALID_MESSAGE") {
    const value: unknown = JSON.parse(line);
    if (isLegacyMessage(value)) return { message: upgradeLegacyMessage(value), isLegacy: true, issues: [] };
  }
  if (message && !hasContent(message)) {
    return { message: undefined, isLegacy: false, issues: [{ path: "message", code: "INVALID_MESSAGE" }] };
  }
  return { message, isLegacy: false, issues };
}

/** Whoever walks through messages counts on this. */
function hasContent(message: SDKMessage): boolean {
  if (message.type !== "user" && message.type !== "assistant") return true;
  const content = message.message?.content;
  return Array.isArray(content) || (message.type === "user" && typeof content === "string");
}
