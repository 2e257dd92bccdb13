/** JSON files of one folder that follow what is in memory, without keeping the host from its other work. */
import { join } from "node:path";
import { atomicWriteFile, diskReason } from "@riziro/storage/files";

const RETRY_MS = 5_000;
const asJson = (value: unknown) => JSON.stringify(value);

export function createKeptDocuments(folder: string) {
  /** What the disk does not have yet, in the order in which it was changed last. */
  const waiting = new Map<string, () => unknown>();
  let writing: Promise<void> | undefined;
  let retry: NodeJS.Timeout | undefined;

  /** One document after another, so that after a crash no file knows of something that another has lost. */
  async function writeAll(): Promise<void> {
    for (let [next] = waiting; next; [next] = waiting) {
      const [name, read] = next;
      // What changes from now on is a change of its own.
      waiting.delete(name);
      try {
        await atomicWriteFile(join(folder, name), asJson(read()));
      } catch (error) {
        console.error(`[DozerOdedid] 保存失败，稍后重试: ${name}:`, diskReason(error));
        const later = waiting.has(name) ? [...waiting] : [next, ...waiting];
        waiting.clear();
        for (const [each, readEach] of later) waiting.set(each, readEach);
        retry = setTimeout(start, RETRY_MS).unref();
        break;
      }
    }
    writing = undefined;
  }
  function start(): void {
    clearTimeout(retry);
    if (waiting.size > 0) writing ??= writeAll();
  }

  return {
    /** On the disk when it resolves. When it rejects, the disk has refused it, and it is not tried again. */
    write: (name: string, value: unknown) => atomicWriteFile(join(folder, name), asJson(value)),
    /** Written soon, and again and again until the disk takes it. */
    keep(name: string, read: () => unknown): void {
      waiting.delete(name);
      waiting.set(name, read);
      start();
    },
    /** Resolves when all is written, or the disk has refused once more. */
    async flush(): Promise<void> {
      start();
      await writing;
    },
    close: () => clearTimeout(retry),
  };
}
