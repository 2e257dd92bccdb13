/** What is known of those who write to a bot, also after a restart: names, chats, and whom the person has declined. */
import { foreignName, isRecord } from "@riziro/shared";
import type { BotMemory } from "../platform";

export type BotPeople = ReturnType<typeof createPeople>;

export function createPeople(memory: BotMemory) {
  function names(): Readonly<Record<string, string>> {
    const stored = memory.read().names;
    return isRecord(stored) ? (stored as Record<string, string>) : {};
  }
  function readers(): Readonly<Record<string, string>> {
    const stored = memory.read().readers;
    return isRecord(stored) ? (stored as Record<string, string>) : {};
  }
  function declined(): readonly string[] {
    const stored = memory.read().declined;
    return Array.isArray(stored) ? stored : [];
  }
  return {
    /** By their ids, as the platform calls those who may use the bot. */
    names,
    /** Answers whether that is news. */
    learn(userId: string, called: string | undefined): boolean {
      const name = foreignName(called);
      if (!name || names()[userId] === name) return false;
      memory.write({ names: { ...names(), [userId]: name } });
      return true;
    },
    /** Who reads a chat of two, also when no session answers there any more. Blank when that is nobody's affair now. */
    readerOf: (chatId: string): string | undefined => readers()[chatId],
    learnReader(chatId: string, userId: string): void {
      if (readers()[chatId] !== userId) memory.write({ readers: { ...readers(), [chatId]: userId } });
    },
    /** People who were declined are not shown again each time that they write. */
    isDeclined: (userId: string) => declined().includes(userId),
    decline: (userId: string) => memory.write({ declined: [...new Set([...declined(), userId])] }),
    /** As another computer has known them. What is known here counts. */
    adopt(packed: unknown): void {
      if (!isRecord(packed)) return;
      const called = Object.entries(isRecord(packed.names) ? packed.names : {}).flatMap(([userId, name]) => {
        const safe = foreignName(typeof name === "string" ? name : undefined);
        return safe ? [[userId, safe]] : [];
      });
      const refused = Array.isArray(packed.declined) ? packed.declined.filter((id) => typeof id === "string") : [];
      memory.write({
        names: { ...(Object.fromEntries(called) as Record<string, string>), ...names() },
        readers: { ...(isRecord(packed.readers) && packed.readers), ...readers() },
        declined: [...new Set([...declined(), ...refused])],
      });
    },
    admit(userIds: readonly string[]): void {
      const rest = declined().filter((userId) => !userIds.includes(userId));
      if (rest.length < declined().length) memory.write({ declined: rest });
    },
  };
}
