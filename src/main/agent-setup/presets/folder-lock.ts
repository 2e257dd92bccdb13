/** A project's presets travel with its folder, where another instance of the program may be writing too. */
import { existsSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { createFlushedFile, errorCode } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";
import { PresetResolutionError } from "@riziro/shared/presets";
import { readJson } from "./workspace-files";

/**
 * Four tries with three pauses between them, so a caller gives up after roughly 150 ms.
 */
const ATTEMPTS = 4;
const WAIT_MS = 50;
const STALE_MS = 30_000;

/**
 * The work has to be synchronous. A promise from it would not be awaited, and the lock would be
 * gone before it finished.
 */
export async function whileLocked(folder: string, operation: string, work: () => void): Promise<void> {
  if (!existsSync(folder)) {
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `预设目录不存在，拒绝自动创建: ${folder}`);
  }
  const lockPath = join(folder, ".lock");
  for (let attempt = 1; !take(lockPath, operation); attempt++) {
    if (attempt === ATTEMPTS) {
      const holder = holderOf(lockPath);
      const who = holder ? `pid ${holder.pid} 正在执行 ${holder.operation}` : "持有者信息不可读";
      const message = `预设目录被另一个 Riziro 实例占用（${who}），请稍后重试: ${lockPath}`;
      throw new PresetResolutionError("PRESET_CONCURRENT_UPDATE", message, { lockPath, holder, attempts: ATTEMPTS });
    }
    await pause(WAIT_MS);
  }
  try {
    work();
  } finally {
    // Runs when the work throws too; otherwise the folder would stay locked until the lock grew
    // stale.
    rmSync(lockPath, { force: true });
  }
}

function take(lockPath: string, operation: string): boolean {
  // One that was cut off while it was written says nothing of its age, but its file does.
  const since = holderOf(lockPath)?.since ?? statSync(lockPath, { throwIfNoEntry: false })?.mtimeMs;
  // A lock left by a crashed instance is cleared after 30 seconds: one made 31,000 ms ago goes,
  // and the creation below can succeed in the same attempt.
  if (since !== undefined && Date.now() - since > STALE_MS) rmSync(lockPath, { force: true });
  try {
    createFlushedFile(lockPath, JSON.stringify({ pid: process.pid, createdAt: Date.now(), operation }));
    return true;
  } catch (error) {
    // Somebody else holds the lock, which is worth another try. Other failures, such as missing
    // permissions, are thrown at once.
    if (errorCode(error) === "EEXIST") return false;
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `预设写锁创建失败: ${(error as Error).message}`, {
      lockPath,
    });
  }
}

function holderOf(lockPath: string) {
  const stored = readJson(lockPath);
  if (!isRecord(stored)) return undefined;
  const { pid, createdAt, operation } = stored as { pid: number; createdAt: number | string; operation?: string };
  // Takes milliseconds as well as a date string. An unreadable date gives NaN, which the check
  // below turns into undefined.
  const since = new Date(createdAt).getTime();
  const isReadable = Number.isInteger(pid) && pid > 0 && Number.isFinite(since);
  return isReadable ? { pid, since, operation: operation || "unknown" } : undefined;
}
