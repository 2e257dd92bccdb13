/*
 * Searches the listed conversations in two stages: a cheap test on the raw bytes picks the lines
 * that may match, and only those are parsed, hydrated and matched against their real text. In each
 * conversation the current log comes before the discarded segments. Hits are pulled one at a time
 * through nested generators, so reaching the limit ends the whole search at once.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { BLOB_REFS_KEY } from "@riziro/shared/agent-messages";
import {
  searchPattern,
  snippetAround,
  type ConversationMessage,
  type ConversationMeta,
  type ConversationSearchHit,
} from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import { readLineBatches } from "../files/line-batches";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import { parseSegment } from "./discarded-segments";
import type { ConversationStorePorts } from "./ports";

const MAX_HITS = 30;
/** After so long the search lets others have their turn. */
const TURN_MS = 8;

/** Looks through all messages of all branches, and through what was cut off from them. */
export async function searchConversations(
  query: string,
  list: ConversationList,
  files: ConversationFiles,
  codec: PayloadCodec<ConversationMessage>,
  ports: ConversationStorePorts,
): Promise<ConversationSearchHit[]> {
  const hits: ConversationSearchHit[] = [];
  if (query.length < 2) return hits;
  const pattern = searchPattern(query);
  const storedPattern = storedTextPattern(query);

  // Shared by all calls of linesOf, so the time runs on across files and conversations: many short
  // logs give way to others just as one long log does.
  let turnBegan = performance.now();
  async function* linesOf(path: string): AsyncGenerator<string> {
    for (const batch of readLineBatches(path)) {
      for (const { bytes } of batch) {
        if (mayHold(storedPattern, bytes)) yield bytes.toString("utf8");
        if (performance.now() - turnBegan < TURN_MS) continue;
        await nextTurn();
        turnBegan = performance.now();
      }
    }
  }

  async function hitIn(
    { id, title, archived = false }: ConversationMeta,
    stored: ConversationMessage,
    origin: Pick<ConversationSearchHit, "version" | "segmentEntryId">,
  ): Promise<ConversationSearchHit | undefined> {
    // The byte test saw the whole line, with its ids and keys, so a line that passed may still
    // hold no hit. The hydrated content alone decides.
    const { message } = await codec.hydrate({ kind: "chat", id }, stored);
    const found = pattern.exec(message.content);
    if (!found) return undefined;
    return {
      conversationId: id,
      conversationTitle: title,
      messageId: message.id,
      role: message.role,
      ...snippetAround(message.content, found.index, query.length),
      matchLength: query.length,
      archived,
      ...origin,
    };
  }

  async function* hitsIn(meta: ConversationMeta): AsyncGenerator<ConversationSearchHit | undefined> {
    for await (const line of linesOf(files.logPath(meta.id))) {
      const { message } = codec.parseStored({ kind: "chat", id: meta.id }, line);
      // An async generator awaits what it yields: a line without a hit arrives as undefined, and a
      // failed hydration is thrown out of this loop.
      if (message) yield hitIn(meta, message, { version: { source: "current" } });
    }
    for await (const line of linesOf(files.discardedPath(meta.id))) {
      const { segment = [], discardedAt = 0, reason = "", entryId } = parseSegment(line) ?? {};
      const version = { source: "discarded", editedAt: discardedAt, reason } as const;
      for (const stored of segment) {
        // The codec takes a line of text, so each message of the parsed segment is turned back
        // into one.
        const { message } = codec.parseStored({ kind: "chat", id: meta.id }, JSON.stringify(stored));
        if (message) yield hitIn(meta, message, { version, segmentEntryId: entryId });
      }
    }
  }

  for (const meta of list.all()) {
    if (ports.isConversationDeleted?.(meta.id)) continue;
    try {
      for await (const hit of hitsIn(meta)) {
        if (hit) hits.push(hit);
        if (hits.length === MAX_HITS) return hits;
      }
    } catch (error) {
      // One conversation that fails costs only the rest of itself: its earlier hits stay, and the
      // next one is searched.
      console.warn(`[对话管理] 无法搜索对话 (${meta.id}):`, error);
    }
  }
  return hits;
}

/**
 * Finds lines in which the text can stand, by their bytes: it is many times as fast as parsing each. An upper case
 * letter outside of ASCII has other bytes than the lower case one, so there any will do.
 */
function storedTextPattern(query: string): RegExp {
  // The query is escaped as a log line would be, so a quotation mark is sought with its backslash.
  // Each character then becomes its UTF-8 bytes, read as latin1: 中 is sought as the three
  // characters E4 B8 AD.
  const characters = Array.from(JSON.stringify(query).slice(1, -1), (character) => {
    const hasOtherCase = character > "\x7f" && character.toLowerCase() !== character.toUpperCase();
    return hasOtherCase ? "[^]{1,3}" : searchPattern(Buffer.from(character).toString("latin1")).source;
  });
  // Without the g flag the pattern keeps no position between calls, so one object can test line
  // after line.
  return new RegExp(characters.join(""), "i");
}

/** Escapes and references can hide any text. */
function mayHold(storedPattern: RegExp, line: Buffer): boolean {
  const bytes = line.toString("latin1");
  return storedPattern.test(bytes) || bytes.includes("\\u") || bytes.includes(BLOB_REFS_KEY);
}
