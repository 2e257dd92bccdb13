/** Copies what a person or an agent has made, whatever the names are, and moves it to other disks. */
import { createHash } from "node:crypto";
import { constants } from "node:fs";
import { chmod, copyFile, lstat, mkdir, readlink, rm, stat, symlink, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { removePatiently } from "@riziro/desktop/files";
import { nameFromDisk, onDisk, readFolderSync, renamePatiently } from "./disk-names";
import { flushFolder } from "./durable-write";
import { errorCode, isDiskFull } from "./error-code";
import { flushAll } from "./flush-all";

interface CopyOptions {
  isLeftOut?(path: string, isFolder: boolean): boolean;
  /** Where a copied link leads, in place of the original's goal. */
  goalOf?(goal: string): string;
  /** With it an entry that cannot be copied stops no other, unless the disk is full. */
  onFailure?(path: string, error: unknown): void;
}

/** Links stay links, and pipes and sockets are left out. What lies at the target already is joined, or replaced. */
export async function copyEntry(from: string, to: string, options: CopyOptions = {}): Promise<void> {
  const { isLeftOut, goalOf = (goal) => goal, onFailure } = options;
  const [source, target] = [onDisk(from), onDisk(to)];
  try {
    const stats = await lstat(source);
    if (isLeftOut?.(from, stats.isDirectory())) return;
    if (stats.isSymbolicLink()) {
      const goal = nameFromDisk(await readlink(source, "buffer"));
      await rm(target, { recursive: true, force: true });
      const make = (kind?: "junction") => symlink(onDisk(goalOf(goal)), target, kind);
      return await make().catch(async (error: unknown) => {
        // Windows lets most people link folders only, and in this way; package managers do so.
        const isFolder = errorCode(error) === "EPERM" && (await stat(source).catch(() => undefined))?.isDirectory();
        return isFolder ? make("junction") : Promise.reject(error as Error);
      });
    }
    if (stats.isFile()) await copyFile(source, target, constants.COPYFILE_FICLONE);
    else if (stats.isDirectory()) {
      await mkdir(target, { recursive: true });
      for (const { name } of readFolderSync(from)) await copyEntry(join(from, name), join(to, name), options);
      await chmod(target, stats.mode);
    } else return;
    await utimes(target, stats.atime, stats.mtime);
  } catch (error) {
    if (!onFailure || isDiskFull(error)) throw error;
    onFailure(from, error);
  }
}

/**
 * To a place where nothing is. Until it is whole there, it is whole where it was; a copy that fails does not stay. Who
 * moves many things can flush their new names together.
 */
export async function moveEntry(from: string, to: string, { isNameFlushed = true } = {}): Promise<void> {
  try {
    renamePatiently(from, to);
    if (isNameFlushed) await flushFolder(onDisk(dirname(to)));
    return;
  } catch (error) {
    if (errorCode(error) !== "EXDEV") throw error;
  }
  // Always the same, so that the next attempt finds what a crash has left.
  const next = join(dirname(to), `.riziro-moving-${createHash("sha256").update(basename(to)).digest("hex")}`);
  await rm(onDisk(next), { recursive: true, force: true });
  try {
    await copyEntry(from, next);
    await flushAll(next);
    renamePatiently(next, to);
    await flushFolder(onDisk(dirname(to)));
  } catch (error) {
    await rm(onDisk(next), { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  await removePatiently(onDisk(from));
}
