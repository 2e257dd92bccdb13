import { renameSync } from "node:fs";
import { pauseSync } from "./pause";

const PAUSES_MS = [5, 10, 20, 40, 80, 160, 320];
const inUse = new Set<string | undefined>(["EPERM", "EACCES", "EBUSY"]);

/** On Windows a virus scanner or the indexer holds a new file for a moment, and no rename goes through meanwhile. */
export function renamePatiently(from: string | Buffer, to: string | Buffer): void {
  for (const pauseMs of process.platform === "win32" ? PAUSES_MS : []) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!inUse.has((error as NodeJS.ErrnoException).code)) throw error;
      pauseSync(pauseMs);
    }
  }
  renameSync(from, to);
}
