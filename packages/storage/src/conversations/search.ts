/*
 * Walks the given conversations in order and gathers hits from two files of each: the current log
 * first, then the segments discarded from it. Lines pass a cheap filter before they are parsed,
 * and `find` decides on the hydrated message. Everything is pulled through async generators, so
 * reading goes no further than the limits on hits ask for.
 */
import {
  createMessageSearch,
  snippetOf,
  type ConversationMessage,
  type ConversationMeta,
  type ConversationSearchHit,
  type DiscardedSegment,
} from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import { linesThatMayHold } from "../blobs/line-filter";
import { createPacedReader } from "../files/paced-lines";
import type { ConversationFiles } from "./conversation-files";

/**
 * Counts only conversations with a hit; with three hits each, an answer holds at most 90.
 */
const MAX_CONVERSATIONS = 30;
/** One long conversation about a thing would leave no place for the others. */
const MAX_HITS_EACH = 3;

/** Looks through all messages of all branches, and through what earlier versions cut off from them. */
export async function searchConversations(
  query: string,
  conversations: readonly ConversationMeta[],
  files: ConversationFiles,
  codec: PayloadCodec<ConversationMessage>,
): Promise<ConversationSearchHit[]> {
  const hits: ConversationSearchHit[] = [];
  if (query.length < 2) return hits;
  const { find } = createMessageSearch(query);
  const filter = linesThatMayHold(query);
  const read = createPacedReader();

  async function* linesOf(path: string): AsyncGenerator<string> {
    for await (const { bytes } of read(path, filter)) yield bytes.toString("utf8");
  }

  async function hitIn(
    { id, title, archived = false }: ConversationMeta,
    stored: ConversationMessage,
    origin: Pick<ConversationSearchHit, "version" | "segmentEntryId">,
  ): Promise<ConversationSearchHit | undefined> {
    // The stored form may lack what hydrating brings back, so matching has to wait for it.
    const { message } = await codec.hydrate({ kind: "chat", id }, stored);
    const found = find(message.content, message.role === "user");
    if (!found) return undefined;
    return {
      conversationId: id,
      conversationTitle: title,
      messageId: message.id,
      role: message.role,
      ...snippetOf(found),
      archived,
      ...origin,
    };
  }

  async function* hitsIn(meta: ConversationMeta): AsyncGenerator<ConversationSearchHit | undefined> {
    for await (const line of linesOf(files.logPath(meta.id))) {
      const { message } = codec.parseStored({ kind: "chat", id: meta.id }, line);
      // An async generator awaits what it yields, so the consumer gets a hit or undefined, and a
      // failed hydration throws in its loop.
      if (message) yield hitIn(meta, message, { version: { source: "current" } });
    }
    for await (const line of linesOf(files.discardedPath(meta.id))) {
      const { segment = [], discardedAt = 0, reason = "", entryId } = parseSegment(line) ?? {};
      const version = { source: "discarded", editedAt: discardedAt, reason } as const;
      for (const stored of segment) {
        // `parseStored` takes a line, so each message of a segment is turned back into one.
        const { message } = codec.parseStored({ kind: "chat", id: meta.id }, JSON.stringify(stored));
        if (message) yield hitIn(meta, message, { version, segmentEntryId: entryId });
      }
    }
  }

  let found = 0;
  for (const meta of conversations) {
    const before = hits.length;
    try {
      for await (const hit of hitsIn(meta)) {
        if (hit) hits.push(hit);
        // Leaving the loop also ends the generators, so the rest of this conversation stays
        // unread.
        if (hits.length - before === MAX_HITS_EACH) break;
      }
    } catch (error) {
      // Hits found before the failure stay and count, and the next conversation is still searched.
      console.warn(`[对话管理] 无法搜索对话 (${meta.id}):`, error);
    }
    if (hits.length > before && ++found === MAX_CONVERSATIONS) break;
  }
  return hits;
}

/** Undefined, with a word about it, when the line holds no segment. */
function parseSegment(line: string): DiscardedSegment | undefined {
  if (line.trim() === "") return undefined;
  try {
    const segment = JSON.parse(line) as DiscardedSegment;
    // JSON without a `segment` array falls through to the warning; a bare `null` throws here and
    // gets there too.
    if (Array.isArray(segment.segment)) return segment;
  } catch {
    // The last line can be cut off.
  }
  console.warn("[对话管理] 丢弃段 JSON 解析失败，已跳过:", line.slice(0, 80));
  return undefined;
}
