/** Pictures and files that came without a word. They wait for what their sender wants done with them. */
import type { HeardFile } from "../platform";

export interface ReceivedFile extends Pick<HeardFile, "kind" | "name"> {
  data: Uint8Array;
  /** The message that brought it. */
  messageId: string;
}

const LIFETIME_MS = 10 * 60_000;
const MOST_FILES = 20;

export function createWaitingFiles(forgotten: (messageIds: string[]) => void) {
  const waiting = new Map<string, { files: ReceivedFile[]; since: number }>();
  const idsOf = (files: readonly ReceivedFile[]) => files.map(({ messageId }) => messageId);

  function forgetOld(): void {
    for (const [chatId, { files, since }] of waiting) {
      if (performance.now() - since <= LIFETIME_MS) continue;
      waiting.delete(chatId);
      forgotten(idsOf(files));
    }
  }
  return {
    take(chatId: string): ReceivedFile[] {
      forgetOld();
      const files = waiting.get(chatId)?.files ?? [];
      waiting.delete(chatId);
      return files;
    },
    /** The newest are kept. Gives how many there are now. */
    add(chatId: string, more: readonly ReceivedFile[]): number {
      forgetOld();
      const { files = [], since = performance.now() } = waiting.get(chatId) ?? {};
      const all = [...files, ...more];
      const kept = all.slice(-MOST_FILES);
      forgotten(idsOf(all.slice(0, -MOST_FILES)));
      waiting.set(chatId, { files: kept, since });
      return kept.length;
    },
  };
}
