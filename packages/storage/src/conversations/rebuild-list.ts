import { statSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  branchTo,
  DEFAULT_CONVERSATION_TITLE,
  titleFromText,
  type ConversationMeta,
} from "@riziro/shared/conversations";
import { isSafePathSegment } from "@riziro/shared/paths";
import { DocumentRefusal, hasContent } from "../files";
import type { ConversationFiles } from "./conversation-files";
import { type ConversationList } from "./conversation-list";

/**
 * Makes the list of conversations anew when it cannot be read: what its files still tell, and the rest out of the logs
 * (the first question as title, the times of the file). A list that can be read, or is of a newer version, stays.
 */
export async function rebuildConversationList(list: ConversationList, files: ConversationFiles): Promise<void> {
  try {
    list.all();
    return;
  } catch (error) {
    if (error instanceof DocumentRefusal) throw error;
  }
  const records = list.readableRecords();
  const known = new Set(records.map(({ id }) => id));
  for (const id of files.ids()) {
    if (known.has(id) || !isSafePathSegment(id)) continue;
    records.push(recordOf(id, files));
    await nextTurn();
  }
  list.startOver(records.sort((a, b) => a.createdAt - b.createdAt));
  console.info(`[对话管理] 已重建对话索引（${records.length} 个对话）`);
}

/**
 * An older list may have come back from a backup or through a sync program. What has a log is listed again. False when
 * nothing was missing.
 */
export async function listMissingConversations(list: ConversationList, files: ConversationFiles): Promise<boolean> {
  const isMissing = (id: string) => isConversationName(id) && !list.find(id) && hasContent(files.logPath(id));
  const found: ConversationMeta[] = [];
  for (const id of files.ids().filter(isMissing)) {
    found.push(recordOf(id, files));
    await nextTurn();
  }
  const missing = found.filter(({ id }) => isMissing(id));
  if (missing.length === 0) return false;
  const left = new Map(list.readableRecords().map((record) => [record.id, record]));
  list.replace([...list.all(), ...missing.map((record) => left.get(record.id) ?? record)]);
  console.warn(`[对话管理] 对话列表缺少 ${missing.length} 个仍有记录的对话，已重新列出`);
  return true;
}

/** And not a copy that a person or a sync program has made. */
const isConversationName = (id: string) => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(id);

function recordOf(id: string, files: ConversationFiles): ConversationMeta {
  const { birthtimeMs, mtimeMs } = statSync(files.logPath(id));
  const record = {
    id,
    title: DEFAULT_CONVERSATION_TITLE,
    // A copied file is younger than what it holds.
    createdAt: Math.round(Math.min(birthtimeMs || mtimeMs, mtimeMs)),
    updatedAt: Math.round(mtimeMs),
  };
  try {
    const log = files.log(id);
    const messages = [...log.tree().messages.values()];
    const tail = messages.at(-1);
    if (!tail) return record;
    const question = messages.find(({ role }) => role === "user");
    const [texts = []] = log.read(question ? [question] : []);
    const title = titleFromText(texts[0]?.content ?? "") ?? record.title;
    return { ...record, title, activeBranch: { tail: tail.id, length: branchTo(log.tree().messages, tail.id).length } };
  } catch (error) {
    // The conversation's messages cannot be read, which is no reason to take it out of sight.
    console.error(`[对话管理] 无法读取对话 ${id} 的消息:`, error);
    return record;
  }
}
