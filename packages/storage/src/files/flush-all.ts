import { lstatSync, statSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { createPace, sideBySide } from "../work";
import { onDisk, readFolderSync } from "./disk-names";
import { flushFolder, ignoreUnflushable } from "./durable-write";
import { errorCode } from "./error-code";

/** The disk serves those together that wait together. Some threads stay for whoever else works. */
const AT_ONCE = 12;
const MANY = 200;
const LONGEST_FLUSH_MS = 10_000;

/**
 * For what was copied, unpacked or written in another way than with `atomicWriteFile`: when this resolves, the files and
 * folders at these places survive a power cut under their names, with all that lies in them.
 */
export async function flushAll(...places: readonly string[]): Promise<void> {
  const files: string[] = [];
  const folders = new Set(places.map((place) => dirname(place)));
  const pace = createPace();
  async function find(path: string): Promise<void> {
    await pace();
    const stats = lstatSync(onDisk(path), { throwIfNoEntry: false });
    if (stats?.isFile()) files.push(path);
    if (!stats?.isDirectory()) return;
    folders.add(path);
    for (const { name } of readFolderSync(path)) await find(join(path, name));
  }
  for (const place of places) await find(place);
  if (files.length >= MANY && (await flushDisksOf(folders))) return;
  await sideBySide(files, AT_ONCE, flushFile);
  await flushFolders(folders);
}

/**
 * Linux has one flush for a whole disk, ten times as fast as one for each of thousands of files. False when that is not to
 * be had, or waits for what others write there.
 */
async function flushDisksOf(folders: Iterable<string>): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const diskOf = (folder: string) => statSync(onDisk(folder), { throwIfNoEntry: false })?.dev;
  const disks = new Map([...folders].map((folder) => [diskOf(folder), folder]));
  disks.delete(undefined);
  const places = [...disks.values()].filter((folder) => folder.isWellFormed());
  if (places.length < disks.size) return false;
  const { exitCode } = await runProcess("sync", ["-f", ...places], { timeoutMs: LONGEST_FLUSH_MS }).catch(() => ({
    exitCode: null,
  }));
  return exitCode === 0;
}

/** Makes the names in them durable. */
export async function flushFolders(folders: Iterable<string>): Promise<void> {
  await sideBySide(folders, AT_ONCE, (folder) => flushFolder(onDisk(folder)).catch(passOverGone));
}

async function flushFile(path: string): Promise<void> {
  try {
    // Windows flushes only for who may write; elsewhere there are files that nobody may change.
    const file = await open(onDisk(path), process.platform === "win32" ? "r+" : "r");
    await file.sync().finally(() => file.close());
  } catch (error) {
    if (errorCode(error) !== "ENOENT") ignoreUnflushable(error);
  }
}

function passOverGone(error: unknown): void {
  if (errorCode(error) !== "ENOENT") throw error;
}
