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
  return { message, isLegacy: false, issues };
}
