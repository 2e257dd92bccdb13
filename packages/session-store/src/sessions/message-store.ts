/** The messages of agent sessions, one log of lines each. What cannot be read is left out and told, never a barrier. */
import { rm } from "node:fs/promises";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { SDKMessagePage } from "@riziro/shared/messages";
import { createAgentPayloadCodec, createBlobStore, type PayloadCodec, type PayloadIssue } from "../blobs";
import { createLineLog, type LineLog } from "../files";
import { readLineBatches, type FileLine } from "../files/line-batches";
import type { SessionStorePaths } from "../root";
import { companionPaths, messagePathIn, type MessagePath } from "./session-files";
import { readStoredMessage } from "./stored-message";

export interface MessageStore {
  /** Adds messages in one write: all of them are stored, or none. */
  append(sessionId: string, messages: readonly SDKMessage[]): void;
  /** Resolves when what was appended until now survives a power cut too. */
  flush(sessionId: string): Promise<void>;
  read(sessionId: string): Promise<SDKMessage[]>;
  /** The same with the long texts put back. */
  readWhole(sessionId: string): Promise<SDKMessage[]>;
  /** A text that cannot be read stays cut, and the message says so. */
  withWholeTexts(message: SDKMessage): Promise<SDKMessage>;
  /** Tool results count too. It reads no further than to the first. */
  holdsUserMessage(sessionId: string): boolean;
  /** The last `tail` lines or `turns` turns, or the last ones before the line with the index `before`. */
  readPage(sessionId: string, page?: MessagePageRequest): Promise<SDKMessagePage>;
  replace(sessionId: string, messages: readonly SDKMessage[]): Promise<void>;
  clear(sessionId: string): Promise<void>;
  /** Removes the log and what lies beside it. */
  remove(sessionId: string): Promise<void>;
}

export interface MessagePageRequest {
  tail?: number;
  turns?: number;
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
const MOST_TURNS = 20;
/** So many lines are parsed at a time at most; other work goes on between two such steps. */
const LONGEST_STEP = 240;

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

  async function read(sessionId: string): Promise<SDKMessage[]> {
    const all: SDKMessage[] = [];
    let startIndex = 0;
    for await (const lines of logOf(sessionId).readAll()) {
      for (const message of readLines(sessionId, lines, startIndex).messages) all.push(message);
      startIndex += lines.length;
    }
    return all;
  }

  async function withWholeTexts(message: SDKMessage): Promise<SDKMessage> {
    return (await payloadCodec.hydrate({ kind: "agent", id: "" }, message)).message;
  }

  /** Goes back step by step, until it has as many lines as are wanted or has met as many prompts. */
  async function readBack(sessionId: string, before: number | undefined, wanted: { lines: number; prompts: number }) {
    const found: ReturnType<typeof readLines>[] = [];
    let step = Math.min(wanted.lines, wanted.prompts === Infinity ? LONGEST_STEP : PAGE_SIZE / 2);
    let page = await logOf(sessionId).readPage(step, before);
    const { total } = page;
    const end = page.startIndex + page.lines.length;
    let start = end;
    let prompts = 0;
    for (;;) {
      for (const line of page.lines.toReversed()) {
        const read = readLines(sessionId, [line], --start);
        found.push(read);
        if (read.messages.some((message) => promptTextOf(message) !== undefined)) prompts++;
        if (prompts === wanted.prompts) break;
      }
      if (start <= 0 || page.lines.length === 0 || prompts === wanted.prompts || end - start === wanted.lines) break;
      step = Math.min(2 * step, LONGEST_STEP, wanted.lines - (end - start));
      page = await logOf(sessionId).readPage(step, start);
    }
    const messages = found.reverse().flatMap((read) => read.messages);
    const issues = found.flatMap((read) => read.issues);
    return {
      messages,
      total,
      startIndex: start,
      endIndex: end - 1,
      hasMore: start > 0,
      ...(issues.length > 0 && { issues }),
    };
  }

  return {
    append: (sessionId, messages) => logOf(sessionId).append(messages.map((message) => lineOf(sessionId, message))),
    flush: (sessionId) => logOf(sessionId).flush(),
    read,
    withWholeTexts,

    async readWhole(sessionId) {
      const messages = await read(sessionId);
      for (const [place, message] of messages.entries()) {
        if (message._riziroBlobs) messages[place] = await withWholeTexts(message);
      }
      return messages;
    },

    holdsUserMessage(sessionId) {
      for (const batch of readLineBatches(messagePath(sessionId))) {
        const isUsers = ({ bytes }: FileLine) =>
          readStoredMessage(payloadCodec, sessionId, bytes.toString()).message?.type === "user";
        if (batch.some(isUsers)) return true;
      }
      return false;
    },

    async readPage(sessionId, { tail = PAGE_SIZE, turns, before } = {}) {
      const hasSize = turns === undefined ? isCount(tail) && tail >= 1 : Number.isFinite(turns);
      if (!hasSize || (before !== undefined && !isCount(before))) throw new Error("INVALID_PAGE");
      if (turns === undefined) return readBack(sessionId, before, { lines: tail, prompts: Infinity });
      const prompts = Math.min(MOST_TURNS, Math.max(1, Math.floor(turns)));
      return readBack(sessionId, before, { lines: Infinity, prompts });
    },

    replace,
    clear: (sessionId) => replace(sessionId, []),

    async remove(sessionId) {
      const files = [messagePath(sessionId), ...companionPaths(paths, sessionId, options.messagePath)];
      logs.delete(messagePath(sessionId));
      await Promise.all(files.map((path) => rm(path, { force: true })));
    },
  };
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
