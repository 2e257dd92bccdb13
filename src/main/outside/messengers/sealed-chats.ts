/** What it takes to speak in each chat, also after a restart. Whoever has it can speak there for the bot, so it is sealed. */
import type { SecretBox } from "@riziro/storage/secrets";
import type { BotMemory } from "./platform";
import { readRecord } from "./read-record";

const MOST_CHATS = 200;

interface SealedChatsParts<Value> {
  memory: BotMemory;
  secrets: SecretBox;
  /** Of the bot's memory. */
  field: string;
  /** Undefined for what is none. */
  read(stored: unknown): Value | undefined;
}

export function openSealedChats<Value>({ memory, secrets, field, read }: SealedChatsParts<Value>) {
  /** The latest last. */
  let chats: Map<string, Value> | undefined;

  function known(): Map<string, Value> {
    if (chats) return chats;
    const sealed = memory.read()[field];
    let opened: Record<string, unknown> | undefined;
    try {
      opened = typeof sealed === "string" ? readRecord(secrets.decryptToken(sealed)) : undefined;
    } catch (error) {
      console.warn("[Bridge] 回复地址没能读取:", error);
    }
    const stored = Object.entries(opened ?? {}).flatMap(([chatId, value]): [string, Value][] => {
      const found = read(value);
      return found === undefined ? [] : [[chatId, found]];
    });
    return (chats = new Map(stored));
  }

  return {
    get: (chatId: string) => known().get(chatId),
    set(chatId: string, value: Value): void {
      const all = known();
      all.delete(chatId);
      all.set(chatId, value);
      if (all.size > MOST_CHATS) all.delete(all.keys().next().value!);
      memory.write({ [field]: secrets.encryptToken(JSON.stringify(Object.fromEntries(all))) });
    },
  };
}
