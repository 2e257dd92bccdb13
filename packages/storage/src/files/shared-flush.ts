import { open } from "node:fs/promises";
import { dirname } from "node:path";
import { flushFolder } from "./durable-write";

const INTERVAL_MS = 500;

/**
 * For a file that is replaced many times a second: a version that comes soon after a flush leaves its own to a later
 * one, which serves all that came until then.
 */
interface SharedFlush {
  /** False: this version may do without one for now. */
  isDue(): boolean;
  /** Told of each version that has taken its place. */
  replaced(isFlushed: boolean): void;
  /** A power cut cannot take the present version. */
  isDone(): boolean;
}

export function createSharedFlush(path: string): SharedFlush {
  let flushedAt = -Infinity;
  let version = 0;
  let flushedVersion = 0;
  let timer: NodeJS.Timeout | undefined;

  function done(which: number): void {
    flushedAt = performance.now();
    flushedVersion = Math.max(flushedVersion, which);
  }

  async function flush(): Promise<void> {
    const which = version;
    try {
      // For writing, or Windows would refuse.
      const file = await open(path, "r+");
      await file.sync().finally(() => file.close());
      await flushFolder(dirname(path));
      done(which);
    } catch {
      // The next version is flushed at once, and its writer hears what is wrong.
    }
    timer = undefined;
    if (flushedVersion >= which && flushedVersion < version) flushLater();
  }

  const flushLater = () => void (timer ??= setTimeout(() => void flush(), INTERVAL_MS).unref());

  return {
    isDue: () => performance.now() - flushedAt > INTERVAL_MS,
    replaced(isFlushed) {
      version++;
      if (isFlushed) done(version);
      else flushLater();
    },
    isDone: () => flushedVersion === version,
  };
}
