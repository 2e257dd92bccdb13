import { watch } from "node:fs";
import { basename, dirname } from "node:path";

const QUIET_MS = 200;

/**
 * Tells when a file has changed and come to rest. Its folder is watched, since editors and our own writes put another
 * file in its place, and since it may not exist yet. Returns the way to end that.
 */
export function watchFile(path: string, listener: { changed(): void; failed(error: Error): void }): () => void {
  let timer: NodeJS.Timeout | undefined;
  const watcher = watch(dirname(path), { persistent: false }, (_, name) => {
    if (name !== null && name !== basename(path)) return;
    clearTimeout(timer);
    timer = setTimeout(listener.changed, QUIET_MS);
  });
  function end(): void {
    clearTimeout(timer);
    watcher.close();
  }
  watcher.on("error", (error) => {
    end();
    listener.failed(error);
  });
  return end;
}
