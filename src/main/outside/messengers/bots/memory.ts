/*
 * Keeps one bot's record as a JSON object on disk; a failed write is logged and never thrown, so
 * callers carry on without knowing.
 */
import { isRecord } from "@riziro/shared";
import { createJsonDocument, diskReason } from "@riziro/storage/files";
import type { BotMemory } from "../platform";

export function openMemory(path: string): BotMemory {
  const document = createJsonDocument<Readonly<Record<string, unknown>>>({
    path,
    parse(stored) {
      if (!isRecord(stored)) throw new Error("不是 Bot 的记录");
      return stored;
    },
    initial: () => ({}),
  });
  return {
    read: () => document.read().value,
    write(changes) {
      try {
        // Merges at the top level only: a given key replaces its old value whole.
        document.write({ ...document.read().value, ...changes }, { sharesFlush: true });
      } catch (error) {
        console.warn(`[Bridge] Bot 的记录没能保存: ${diskReason(error)}`);
      }
    },
  };
}
