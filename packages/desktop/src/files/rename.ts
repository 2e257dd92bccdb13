import { renameSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { systemFunctions } from "../processes/windows/library";
import { pauseSync } from "./pause";

const PAUSES_MS = [5, 10, 20, 40, 80, 160, 320];
const inUse = new Set<unknown>(["EPERM", "EACCES", "EBUSY"]);

/** On Windows a virus scanner or the indexer holds a new file for a moment, and no rename goes through meanwhile. */
export function renamePatiently(from: string | Buffer, to: string | Buffer): void {
  for (const pauseMs of process.platform === "win32" ? PAUSES_MS : []) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!inUse.has((error as NodeJS.ErrnoException).code)) throw error;
    }
    if (takePlaceOfOpen(from, String(to))) return;
    pauseSync(pauseMs);
  }
  renameSync(from, to);
}

/**
 * Windows replaces no file that somebody reads, but lets it be moved away. Whoever reads it may be this very process, which
 * ends nothing while it waits here.
 */
function takePlaceOfOpen(from: string | Buffer, to: string): boolean {
  const aside = `${to}.replaced`;
  try {
    if (!statSync(to).isFile() || !canBeMoved(String(from))) return false;
    renameSync(to, aside);
  } catch {
    return false;
  }
  try {
    renameSync(from, to);
  } catch {
    renameSync(aside, to);
    return false;
  }
  try {
    rmSync(aside, { force: true });
  } catch {
    // A file that cannot be removed now goes with the next one.
  }
  return true;
}

const { CreateFileW, CloseHandle } = systemFunctions("kernel32.dll", {
  CreateFileW: "intptr_t CreateFileW(str16, uint32_t, uint32_t, void *, uint32_t, uint32_t, void *)",
  CloseHandle: "int CloseHandle(intptr_t)",
});
const [TO_MOVE, WITH_ALL_OTHERS, EXISTING, NONE] = [0x10000, 7, 3, -1];

/** Not while a scanner holds it, which would then also hold what was moved away for it. */
function canBeMoved(file: string): boolean {
  const handle = CreateFileW(path.toNamespacedPath(file), TO_MOVE, WITH_ALL_OTHERS, null, EXISTING, 0, null);
  return handle !== NONE && CloseHandle(handle) !== 0;
}
