import { isRecord } from "@riziro/shared";
import { isLegacyMessage, upgradeLegacyMessage, type SDKMessage } from "@riziro/shared/agent-messages";
import type { PayloadCodec, PayloadIssue } from "../blobs";

interface StoredMessage {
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

const TEXTS_OF_BLOCKS = new Map<unknown, string[]>([
  ["text", ["text"]],
  ["thinking", ["thinking"]],
  ["tool_use", ["id", "name"]],
  ["tool_result", ["tool_use_id"]],
]);

/** Whoever walks through messages counts on this, and a project's log may have been written by anybody. */
function hasContent(message: SDKMessage): boolean {
  if (message.type !== "user" && message.type !== "assistant") return true;
  const content: unknown = message.message?.content;
  return Array.isArray(content) ? content.every(isBlock) : message.type === "user" && typeof content === "string";
}

const isBlock = (block: unknown) =>
  isRecord(block) && (TEXTS_OF_BLOCKS.get(block.type) ?? []).every((field) => typeof block[field] === "string");
