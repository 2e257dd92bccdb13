/** The messages of agent sessions, one log of lines each. What cannot be read is left out and told, never a barrier. */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { SDKMessagePage } from "@riziro/shared/messages";
import { createAgentPayloadCodec, createBlobStore, type PayloadCodec, type PayloadIssue } from "../blobs";
import { createLineLog, type LineLog } from "../files";
import type { SessionStorePaths } from "../root";
import { messagePathIn, type MessagePath } from "./session-files";
import { readStoredMessage } from "./stored-message";

export interface MessageStore {
  /** Adds messages in one write: all of them are stored, or none. */
  append(sessionId: string, messages: readonly SDKMessage[]): void;
  /** Resolves when what was appended until now survives a power cut too. */
  flush(sessionId: string): Promise<void>;
  read(sessionId: string): Promise<SDKMessage[]>;
  /** The last `tail` lines, or the last ones before the line with the index `before`. */
  readPage(sessionId: string, page?: MessagePageRequest): Promise<SDKMessagePage>;
  replace(sessionId: string, messages: readonly SDKMessage[]): Promise<void>;
  clear(sessionId: string): Promise<void>;
}

export interface MessagePageRequest {
  tail?: number;
  before?: number;
}

export interface MessageIssue extends PayloadIssue {
  /** Which line of the log. */
  index: number;
}

export interface MessageStoreOptions {
  payloadCodec?: PayloadCodec<SDKMessage>;
  messagePath?: MessagePath;
  /** The text of a message before long texts leave it. */
  serializeMessage?(sessionId: string, message: SDKMessage): string;
  /** What a readable line is handed out as; undefined for the message as it stands. */
  parseMessage?(sessionId: string, line: string): SDKMessage | undefined;
  onIssue?(sessionId: string, issue: MessageIssue): void;
}

const PAGE_SIZE = 60;

export function createMessageStore(paths: SessionStorePaths, options: MessageStoreOptions = {}): MessageStore {
  const { messagePath = messagePathIn(paths), parseMessage, onIssue } = options;
  const { payloadCodec = createAgentPayloadCodec(createBlobStore(() => paths.blobsDir)) } = options;
  const { serializeMessage = (_, message) => JSON.stringify(message) } = options;
  /** Kept, because each remembers where its lines begin. */
  const logs = new Map<string, LineLog>();

  function logOf(sessionId: string): LineLog {
    const path = messagePath(sessionId);
    const log = logs.get(path) ?? createLineLog(path);
    logs.set(path, log);
    return log;
  }

  const lineOf = (sessionId: string, message: SDKMessage) =>
    payloadCodec.externalizeLine({ kind: "agent", id: sessionId }, serializeMessage(sessionId, message));

  function readLines(sessionId: string, lines: readonly string[], startIndex: number) {
    const messages: SDKMessage[] = [];
    const issues: MessageIssue[] = [];
    for (const [offset, line] of lines.entries()) {
      const stored = readStoredMessage(payloadCodec, sessionId, line);
      const parsed = stored.message && !stored.isLegacy ? parseMessage?.(sessionId, line) : undefined;
      const message = parsed ?? stored.message;
      if (message) messages.push(message);
      for (const issue of stored.issues) issues.push({ ...issue, index: startIndex + offset });
    }
    if (onIssue) for (const issue of issues) onIssue(sessionId, issue);
    return { messages, issues };
  }

  function replace(sessionId: string, messages: readonly SDKMessage[]): Promise<void> {
    async function* lines() {
      for (const message of messages) yield lineOf(sessionId, message);
    }
    return logOf(sessionId).replace(lines());
  }

  return {
    append: (sessionId, messages) => logOf(sessionId).append(messages.map((message) => lineOf(sessionId, message))),
    flush: (sessionId) => logOf(sessionId).flush(),

    async read(sessionId) {
      const all: SDKMessage[] = [];
      let startIndex = 0;
      for await (const lines of logOf(sessionId).readAll()) {
        for (const message of readLines(sessionId, lines, startIndex).messages) all.push(message);
        startIndex += lines.length;
      }
      return all;
    },

    async readPage(sessionId, { tail = PAGE_SIZE, before } = {}) {
      const isValid = isCount(tail) && tail >= 1 && (before === undefined || isCount(before));
      if (!isValid) throw new Error("INVALID_PAGE");
      const { lines, startIndex, total } = await logOf(sessionId).readPage(tail, before);
      const { messages, issues } = readLines(sessionId, lines, startIndex);
      const page = { messages, total, startIndex, endIndex: startIndex + lines.length - 1, hasMore: startIndex > 0 };
      return issues.length > 0 ? { ...page, issues } : page;
    },

    replace,
    clear: (sessionId) => replace(sessionId, []),
  };
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
