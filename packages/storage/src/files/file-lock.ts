/** One writer at a time, also among processes: whoever creates the lock file may write. */
import { randomUUID } from "node:crypto";
import { link, open, readFile, rename, rm, stat, type FileHandle } from "node:fs/promises";
import { hostname } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import { isProcessAlive } from "../process-life";
import { createKeyedQueue } from "../work";
import { errorCode } from "./error-code";

interface FileLockOptions {
  /** What the lock is taken for, for whoever finds it. */
  operation?: string;
  /** How long another process is waited for. */
  timeoutMs?: number;
  /** An older lock was left behind, by whomever. */
  staleMs?: number;
  pollMs?: number;
}

export class FileLockTimeout extends Error {}

/** Who has just created the file writes into it at once. */
const LONGEST_UNMARKED_MS = 1000;

/** Writers of this process wait for each other here; the file is for all others. */
const ownWriters = createKeyedQueue();

export function whileFileLocked<Result>(
  lockPath: string,
  work: () => Result | Promise<Result>,
  { operation, timeoutMs = 3000, staleMs = 10_000, pollMs = 25 }: FileLockOptions = {},
): Promise<Result> {
  const holder = { pid: process.pid, host: hostname(), createdAt: Date.now(), operation, token: randomUUID() };
  const mark = JSON.stringify(holder);
  return ownWriters.run(lockPath, async () => {
    const deadline = performance.now() + timeoutMs;
    while (!(await take(lockPath, mark))) {
      if (await removeStale(lockPath, staleMs)) continue;
      if (performance.now() >= deadline) throw new FileLockTimeout(`文件正被另一个程序写入: ${lockPath}`);
      await pause(pollMs);
    }
    try {
      return await work();
    } finally {
      // Whoever found us too slow has taken it over.
      if ((await readFile(lockPath, "utf8").catch(() => undefined)) === mark) await rm(lockPath, { force: true });
    }
  });
}

async function take(lockPath: string, text: string): Promise<boolean> {
  let file: FileHandle;
  try {
    file = await open(lockPath, "wx", 0o600);
  } catch (error) {
    if (errorCode(error) === "EEXIST") return false;
    throw error;
  }
  try {
    await file.writeFile(text);
    return true;
  } catch (error) {
    // On a full disk it would stay there empty, and keep everybody out.
    await rm(lockPath, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/** Two may find the same old lock. The slower one must not remove what the other has put in its place. */
async function removeStale(lockPath: string, staleMs: number): Promise<boolean> {
  const isStale = async (path: string) => {
    const found = await stat(path).catch(() => undefined);
    if (!found) return false;
    // A lock from the future was made before the clock was set back.
    const ageMs = Math.abs(Date.now() - found.mtimeMs);
    return ageMs > staleMs || (await wasHolderKilled(path, ageMs));
  };
  if (!(await isStale(lockPath))) return false;
  const aside = `${lockPath}.${randomUUID()}.tmp`;
  try {
    await rename(lockPath, aside);
    if (!(await isStale(aside))) await link(aside, lockPath);
  } catch {
    // Somebody else was there first; the lock that lies there now decides.
  }
  await rm(aside, { force: true });
  return true;
}

/** Whose process nobody here can see, since the folder is shared with another machine, is given its time. */
async function wasHolderKilled(lockPath: string, ageMs: number): Promise<boolean> {
  try {
    const mark = await readFile(lockPath, "utf8");
    // The holder was killed before it had written who it is; after a power cut there may be zeros.
    if (/^\0*$/.test(mark)) return ageMs > LONGEST_UNMARKED_MS;
    const { pid, host } = JSON.parse(mark) as Record<string, unknown>;
    return host === hostname() && typeof pid === "number" && pid > 0 && !isProcessAlive(pid);
  } catch {
    return false; // gone, or another program's
  }
}
