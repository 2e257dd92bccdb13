/*
 * Keeps what a bot remembers as one JSON object in a file. It begins empty, parsing throws on
 * anything but a record, and a write replaces the whole.
 */
import { isRecord } from "@riziro/shared";
import { createJsonDocument } from "@riziro/session-store/files";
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
    write: (memory) => document.write(memory, { sharesFlush: true }),
  };
}
