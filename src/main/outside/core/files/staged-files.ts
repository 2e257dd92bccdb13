/**
 * Files of a Core as copies on this machine, for programs and pages that need them here. They lie in folders that only the
 * person can read, and go after a day, unless somebody has saved something there.
 */
import { createHash } from "node:crypto";
import { readdir, rm, rmdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensurePrivateFolder, hasChangedCopy, isWithin, openableCopy, temporaryFolder } from "@riziro/storage/files";

export interface StagedFile {
  filePath: string;
  sha256: string;
}

export const stagedFilesDir = (): string => temporaryFolder("riziro-core-host");

export type StagedFiles = ReturnType<typeof createStagedFiles>;

const SWEEP_EACH_MS = 30 * 60_000;
const SWEEP_EACH_BYTES = 256 * 1024 * 1024;
const KEPT_MS = 24 * 60 * 60_000;
/** Of all together: a Core sends as much as it likes. */
const KEPT_BYTES = 2 * 1024 * 1024 * 1024;

const digestOf = (content: string) => createHash("sha256").update(content).digest("hex");

export function createStagedFiles(root: string) {
  let lastSweep = 0;
  let writtenSince = 0;

  /** The oldest copies, and the folders that they leave empty. */
  async function sweep(): Promise<void> {
    const now = Date.now();
    if (now - lastSweep < SWEEP_EACH_MS && writtenSince < SWEEP_EACH_BYTES) return;
    lastSweep = now;
    writtenSince = 0;
    const copies = (await foldersIn(root)).map(foldersIn);
    const sized = await Promise.all((await Promise.all(copies)).flat().map(measure));
    let kept = 0;
    for (const { folder, size, changedAt } of sized.sort((a, b) => b.changedAt - a.changedAt)) {
      kept += size;
      if (kept <= KEPT_BYTES && now - changedAt <= KEPT_MS) continue;
      if (await hasChangedCopy(folder).catch(() => true)) continue;
      await rm(folder, { recursive: true, force: true });
      // Refused while something is left.
      await rmdir(dirname(folder)).catch(() => {});
    }
  }

  return {
    /** Whether it is one of the copies, and not a file of the Core itself. */
    holds: (path: unknown): boolean => typeof path === "string" && isWithin(root, path),
    /** The same content is written once. Somebody may have changed the copy since: then there is another one. */
    async stage(coreId: string, sessionId: string, name: string, content: Uint8Array): Promise<StagedFile> {
      ensurePrivateFolder(root);
      const session = digestOf(JSON.stringify([coreId, sessionId]));
      let copy = await openableCopy(join(root, session), name, content);
      for (let count = 2; copy.isChanged; count++) {
        copy = await openableCopy(join(root, `${session}-${count}`), name, content);
      }
      const { filePath, sha256 } = copy;
      writtenSince += content.length;
      sweep().catch((error: unknown) => console.warn("[Core] 清理暂存文件失败:", error));
      return { filePath, sha256 };
    },
  };
}

const foldersIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder).catch(() => [])).map((name) => join(folder, name));

async function measure(folder: string) {
  const files = await Promise.all((await foldersIn(folder)).map((file) => stat(file).catch(() => undefined)));
  return {
    folder,
    size: files.reduce((sum, file) => sum + (file?.size ?? 0), 0),
    changedAt: (await stat(folder).catch(() => undefined))?.mtimeMs ?? Date.now(),
  };
}

/** A name that leads nowhere else, on any system. */
export const isFileName = (name: unknown): name is string =>
  typeof name === "string" && name.length > 0 && name.length <= 240 && !/^\.{1,2}$|[\\/:\p{Cc}]/u.test(name);
