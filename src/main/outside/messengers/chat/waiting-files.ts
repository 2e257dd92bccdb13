/** Pictures and files that came without a word. They wait for what their sender wants done with them. */
import type { HeardFile } from "../platform";

export interface ReceivedFile extends Pick<HeardFile, "kind" | "name"> {
  data: Uint8Array;
  /** The message that brought it. */
  messageId: string;
}

export const FILES_WAIT_MS = 10 * 60_000;
const MOST_FILES = 20;

export function createWaitingFiles(forgotten: (messageIds: string[]) => void, tooLate: (chatId: string) => void) {
  const waiting = new Map<string, { files: ReceivedFile[]; timer: NodeJS.Timeout }>();
  const idsOf = (files: readonly ReceivedFile[]) => files.map(({ messageId }) => messageId);

  function take(chatId: string): ReceivedFile[] {
    const { files = [], timer } = waiting.get(chatId) ?? {};
    clearTimeout(timer);
    waiting.delete(chatId);
    return files;
  }
  return {
    take,
    /** The newest are kept, and the time for a word begins anew. Gives how many there are now. */
    add(chatId: string, more: readonly ReceivedFile[]): number {
      const all = [...take(chatId), ...more];
      const kept = all.slice(-MOST_FILES);
      forgotten(idsOf(all.slice(0, -MOST_FILES)));
      function forget(): void {
        forgotten(idsOf(take(chatId)));
        tooLate(chatId);
      }
      waiting.set(chatId, { files: kept, timer: setTimeout(forget, FILES_WAIT_MS).unref() });
      return kept.length;
    },
    close: () => waiting.forEach(({ timer }) => clearTimeout(timer)),
  };
}
