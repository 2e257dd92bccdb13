/** The messages of agent sessions, one log of lines each. What cannot be read is left out and told, never a barrier. */
import { createHash } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type {
  AgentNavigationEntry,
  AgentSessionSearchHit,
  SDKMessageIssue,
  SDKMessagePage,
} from "@riziro/shared/messages";
import { createAgentPayloadCodec, createBlobStore, type PayloadCodec } from "../blobs";
import { createLineLog, fileStamp, tellDamage, type LineLog } from "../files";
import { readLineBatches } from "../files/line-batches";
import { layoutOf, type SessionStorePaths } from "../root";
import { sumDailyTokens, type CountedTokens } from "./daily-tokens";
import { EMPTY_OUTLINE, extendOutline, type Outline } from "./outline";
import { createSessionSearch, searchSessions, type SessionSearch } from "./search";
import { pathsBesideLog, messagePathIn, type MessagePath } from "./session-files";
import type { StoredAgentSession } from "./session-index";
import { readStoredMessage } from "./stored-message";

export interface MessageStore {
  /** Adds messages in one write: all of them are stored, or none. */
  append(sessionId: string, messages: readonly SDKMessage[]): void;
  /** Resolves when what was appended until now survives a power cut too. */
  flush(sessionId: string): Promise<void>;
  read(sessionId: string): Promise<SDKMessage[]>;
  /** The messages with the long texts put back. */
  readWhole(sessionId: string): Promise<SDKMessage[]>;
  /** A text that cannot be read stays cut, and the message says so. */
  withWholeTexts(message: SDKMessage, sessionId?: string): Promise<SDKMessage>;
  /** 64 hexadecimal digits, which are others whenever the log has changed. */
  revisionOf(sessionId: string): string;
  /** With its whole texts. */
  findMessage(sessionId: string, uuid: string): Promise<SDKMessage | undefined>;
  /** Tool results count too. It reads no further than to the first. */
  holdsUserMessage(sessionId: string): boolean;
  /** The last `tail` lines or `turns` turns, or the last ones before the line with the index `before`. */
  readPage(sessionId: string, page?: MessagePageRequest): Promise<SDKMessagePage>;
  replace(sessionId: string, messages: readonly SDKMessage[]): Promise<void>;
  outline(sessionId: string): Promise<AgentNavigationEntry[]>;
  dailyTokens(sessionIds: readonly string[], days: { first: string; last: string }): Promise<CountedTokens>;
  search(query: string, sessions: readonly StoredAgentSession[]): Promise<AgentSessionSearchHit[]>;
  /** For one who decides session by session where to look. */
  searchEach(query: string): SessionSearch;
  /** Another file with the same messages has taken the place of the log. */
  wasExchanged(sessionId: string): void;
  /** Removes the log and what lies beside it. */
  remove(sessionId: string): Promise<void>;
}

interface MessagePageRequest {
  tail?: number;
  turns?: number;
  before?: number;
}

interface MessageStoreOptions {
  payloadCodec?: PayloadCodec<SDKMessage>;
  messagePath?: MessagePath;
}

/** What was still being written when the program or the power ended was never promised to anybody. */
const isUnfinished = (line: string) => /^\0*$/.test(line) || (line.startsWith("{") && !line.endsWith("}"));

const PAGE_SIZE = 60;
const MOST_TURNS = 20;
/** So many lines are parsed at a time at most; other work goes on between two such steps. */
const LONGEST_STEP = 240;

export function createMessageStore(paths: SessionStorePaths, options: MessageStoreOptions = {}): MessageStore {
  const { messagePath = messagePathIn(paths) } = options;
  const { payloadCodec = createAgentPayloadCodec(createBlobStore(() => paths.blobsDir)) } = options;
  /** Kept, because each remembers where its lines begin. */
  const logs = new Map<string, { path: string; log: LineLog }>();
  /** Each outline holds as long as its log only grows. */
  const outlines = new Map<string, { known: Outline }>();

  const indexPathOf = (sessionId: string) => join(layoutOf(paths.configDir).logIndexesDir, sessionId);

  function logOf(sessionId: string): LineLog {
    const path = messagePath(sessionId);
    const known = logs.get(sessionId);
    if (known?.path === path) return known.log;
    const log = createLineLog(path, indexPathOf(sessionId));
    logs.set(sessionId, { path, log });
    return log;
  }

  const lineOf = (sessionId: string, message: SDKMessage) =>
    payloadCodec.serialize({ kind: "agent", id: sessionId }, message);

  const parse = (line: string) => readStoredMessage(payloadCodec, "", line).message;

  function readLines(sessionId: string, lines: readonly string[], startIndex: number) {
    const messages: SDKMessage[] = [];
    const issues: SDKMessageIssue[] = [];
    for (const [offset, line] of lines.entries()) {
      const stored = readStoredMessage(payloadCodec, sessionId, line);
      if (stored.message) messages.push(stored.message);
      for (const issue of stored.issues) issues.push({ ...issue, index: startIndex + offset });
      if (stored.issues.some(({ code }) => code === "INVALID_JSON") && !isUnfinished(line)) {
        tellDamage({ path: messagePath(sessionId), loss: "有消息无法读取，会话里看不到它们" });
      }
    }
    return { messages, issues };
  }

  function replace(sessionId: string, messages: readonly SDKMessage[]): Promise<void> {
    async function* lines() {
      for (const message of messages) yield lineOf(sessionId, message);
    }
    return logOf(sessionId)
      .replace(lines())
      .finally(() => outlines.delete(sessionId));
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

  async function withWholeTexts(message: SDKMessage, sessionId = ""): Promise<SDKMessage> {
    return (await payloadCodec.hydrate({ kind: "agent", id: sessionId }, message)).message;
  }

  /** Another one whenever the log has changed. */
  function revisionOf(sessionId: string): string {
    const stamp = fileStamp(messagePath(sessionId)) ?? "";
    return createHash("sha256").update(stamp).digest("hex");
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
        if (message._riziroBlobs) messages[place] = await withWholeTexts(message, sessionId);
      }
      return messages;
    },

    holdsUserMessage(sessionId) {
      for (const batch of readLineBatches(messagePath(sessionId))) {
        if (batch.some(({ bytes }) => parse(bytes.toString())?.type === "user")) return true;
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

    revisionOf,
    async findMessage(sessionId, uuid) {
      for (let before: number | undefined; before !== 0;) {
        const page = await readBack(sessionId, before, { lines: LONGEST_STEP, prompts: Infinity });
        const found = page.messages.find((message) => message.uuid === uuid);
        if (found) return withWholeTexts(found, sessionId);
        before = page.startIndex;
      }
      return undefined;
    },

    replace,
    dailyTokens: (sessionIds, days) => sumDailyTokens(sessionIds.map(messagePath), days, parse),
    searchEach: (query) => createSessionSearch(query, messagePath, payloadCodec),
    search: (query, sessions) => searchSessions(query, sessions, messagePath, payloadCodec),

    async outline(sessionId) {
      const kept = outlines.get(sessionId) ?? { known: EMPTY_OUTLINE };
      outlines.set(sessionId, kept);
      kept.known = await extendOutline(kept.known, messagePath(sessionId), parse);
      return kept.known.entries;
    },

    wasExchanged: (sessionId) => void outlines.delete(sessionId),

    async remove(sessionId) {
      const files = [
        messagePath(sessionId),
        indexPathOf(sessionId),
        ...pathsBesideLog(paths, sessionId, options.messagePath),
      ];
      outlines.delete(sessionId);
      logs.delete(sessionId);
      await Promise.all(files.map((path) => rm(path, { force: true })));
    },
  };
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
