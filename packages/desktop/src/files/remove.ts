import { rm } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

const PAUSES_MS = [50, 100, 200, 400, 800];
const inUse = new Set<string | undefined>(["EBUSY", "EPERM", "EACCES", "ENOTEMPTY"]);

/**
 * On Windows nothing goes that a program or a virus scanner holds. The patience of Node.js itself begins anew in each folder
 * above such a file: five folders deep that takes minutes.
 */
export async function removePatiently(path: string | Buffer, { force = true } = {}): Promise<void> {
  for (const pauseMs of PAUSES_MS) {
    try {
      return await rm(path, { recursive: true, force });
    } catch (error) {
      if (!inUse.has((error as NodeJS.ErrnoException).code)) throw error;
    }
    await pause(pauseMs);
  }
  await rm(path, { recursive: true, force });
}
