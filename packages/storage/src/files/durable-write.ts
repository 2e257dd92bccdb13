/** Writes that are on the disk when they return: after a crash or a power cut a file is the old one or the new one. */
import { randomUUID } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync, writevSync } from "node:fs";
import { mkdir, open, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { assertHere } from "./away";
import { onDisk, renamePatiently } from "./disk-names";
import { errorCode } from "./error-code";

type NewContent = string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<string>;

/**
 * Replaces the file whole, also with texts that are still being made. A failure leaves the old one as it was and
 * nothing beside it. `finish` is the last look at the new file: nothing comes between it and the exchange.
 */
export async function atomicWriteFile(
  path: string,
  data: NewContent,
  mode?: number,
  finish?: (temporary: string) => void,
): Promise<void> {
  assertHere(path);
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await atomicWriteBeside(path, data, mode, finish);
}

/**
 * `atomicWriteFile` for what lies beside other files. It fails when their folder has gone meanwhile, and makes no empty
 * one.
 */
export async function atomicWriteBeside(
  path: string,
  data: NewContent,
  mode = 0o600,
  finish?: (temporary: string) => void,
): Promise<void> {
  assertHere(path);
  const temporary = temporaryBeside(path);
  const file = await open(temporary, "wx", mode);
  try {
    try {
      await writeFile(file, data);
      await file.sync();
    } finally {
      await file.close();
    }
    finish?.(temporary);
    renamePatiently(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(path));
}

/**
 * `atomicWriteFile` at once, for small data within a change that must not be interrupted. Unflushed is enough for what
 * can be made again: after a power cut the file may be empty.
 */
export function atomicWriteFileSync(
  path: string,
  data: string | Uint8Array,
  mode = 0o600,
  { isFlushed = true } = {},
): void {
  assertHere(path);
  ensureFolder(dirname(path));
  const temporary = temporaryBeside(path);
  createWholeFile(temporary, data, { mode, isFlushed });
  try {
    renamePatiently(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  if (isFlushed) flushFolderSync(dirname(path));
}

const LONGEST_NAME_BYTES = 255;

/** A name of 85 Chinese characters is as long as a disk takes, and leaves no room for an ending. */
function temporaryBeside(path: string): string {
  const ending = `.${randomUUID()}.tmp`;
  const fits = Buffer.byteLength(basename(path)) + ending.length <= LONGEST_NAME_BYTES;
  return fits ? path + ending : join(dirname(path), ending);
}

/** Many parts are written as they are: to join them would cost more than the writing. */
type WholeData = string | Uint8Array | readonly Uint8Array[];

/** Creates the file with all of the data, or fails and leaves none. An existing file, or link, is never followed. */
export function createFlushedFile(path: string, data: WholeData, mode = 0o600): void {
  createWholeFile(path, data, { mode, isFlushed: true });
}

/** `createFlushedFile` with a choice: unflushed, the file outlives this program, but not a power cut. */
export function createWholeFile(
  path: string,
  data: WholeData,
  { isFlushed, mode = 0o600 }: { isFlushed: boolean; mode?: number },
): void {
  assertHere(path);
  const file = openSync(onDisk(path), "wx", mode);
  try {
    try {
      if (isList(data)) writeParts(file, data);
      else writeFileSync(file, data);
      if (isFlushed) fsyncSync(file);
    } finally {
      closeSync(file);
    }
  } catch (error) {
    rmSync(onDisk(path), { force: true });
    throw error;
  }
}

const isList = (data: WholeData): data is readonly Uint8Array[] => Array.isArray(data);

/** No system takes more at once. */
const MOST_PARTS = 1024;

function writeParts(file: number, parts: readonly Uint8Array[]): void {
  for (let start = 0; start < parts.length; start += MOST_PARTS) {
    const some = parts.slice(start, start + MOST_PARTS);
    const written = writevSync(file, some);
    const all = some.reduce((length, part) => length + part.length, 0);
    // A disk that is nearly full takes a part of it, and then says what is wrong.
    if (written < all) writeFileSync(file, Buffer.concat(some).subarray(written));
  }
}

/** Makes the names in a folder durable, where the system can do that. */
export async function flushFolder(path: string | Buffer): Promise<void> {
  try {
    const folder = await open(path, "r");
    await folder.sync().finally(() => folder.close());
  } catch (error) {
    ignoreUnflushable(error);
  }
}

export function flushFolderSync(path: string): void {
  try {
    const folder = openSync(path, "r");
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch (error) {
    ignoreUnflushable(error);
  }
}

/** Throws for all but what some systems say of folders, and of what is not ours to open. */
export function ignoreUnflushable(error: unknown): void {
  if (!cannotFlush.has(errorCode(error))) throw error;
}

const cannotFlush = new Set<string | undefined>(
  "EINVAL ENOTSUP EOPNOTSUPP ENOSYS EPERM EACCES EISDIR EBADF".split(" "),
);

/** For folders of user data: readable by their owner only. */
export function ensureFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
}
