/** Long texts are shared by content, so they are copied when a log travels, and go only when no log names them. */
import { createReadStream, lstatSync, rmSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { isBlobHash } from "@riziro/shared/agent-messages";
import { errorCode } from "../files";
import { assertNoSymlinkInBlobPath, blobPathForHash, readBlob, writeBlob } from "./blob-store";

const HASH = /sha256:[0-9a-f]{64}/g;
const HASH_LENGTH = 71;
/** File systems note times more coarsely than the clock tells them. */
const CLOCK_GRAIN_MS = 20;

/** All that the file may refer to. It is not parsed: a damaged line keeps its texts too. */
export async function blobHashesIn(path: string): Promise<Set<string>> {
  const hashes = new Set<string>();
  let rest = "";
  try {
    for await (const piece of createReadStream(path, { encoding: "latin1", highWaterMark: 1 << 20 })) {
      const text = rest + (piece as string);
      // A copy, for a part of a text keeps all of it in memory.
      for (const [hash] of text.matchAll(HASH)) hashes.add(Buffer.from(hash).toString());
      rest = text.slice(-HASH_LENGTH);
    }
  } catch (error) {
    if (errorCode(error) !== "ENOENT") throw error;
  }
  return hashes;
}

/** Tells how many were copied. One that the source lacks is passed over: it was lost before. */
export async function copyBlobs(hashes: Iterable<string>, fromRoot: string, toRoot: string): Promise<number> {
  if (fromRoot === toRoot) return 0;
  let count = 0;
  for (const hash of hashes) {
    const text = await readBlob(fromRoot, hash);
    if (text === undefined) continue;
    if (!lstatSync(blobPathForHash(hash, toRoot), { throwIfNoEntry: false })) count++;
    writeBlob(toRoot, text);
  }
  return count;
}

/**
 * Removes the texts that only this owner names. `logFolders` hold the logs that use the root, each named after its
 * owner or lying in a folder that is; `deepFolders` are searched to their bottom.
 */
export async function removeUnusedBlobs(
  blobRoot: string,
  ownerId: string,
  logFolders: readonly string[],
  deepFolders: readonly string[],
): Promise<void> {
  const begin = Date.now() - CLOCK_GRAIN_MS;
  const isOwn = (name: string) => name === ownerId || name === `${ownerId}.jsonl`;
  async function* files(wanted: (name: string) => boolean) {
    for (const folder of logFolders) yield* filesIn(folder, 2, wanted);
    for (const folder of deepFolders) yield* filesIn(folder, Infinity, wanted);
  }

  const unused = new Set<string>();
  for await (const path of files(isOwn)) for (const hash of await blobHashesIn(path)) unused.add(hash);
  if (unused.size === 0) return;
  for await (const path of files((name) => !isOwn(name))) {
    for (const hash of await blobHashesIn(path)) unused.delete(hash);
    if (unused.size === 0) return;
  }
  for (const hash of unused) {
    const path = blobPathForHash(hash, blobRoot);
    const stats = lstatSync(path, { throwIfNoEntry: false });
    // Storing a text renews its time: one that was stored meanwhile belongs to a line that was not seen.
    if (!stats?.isFile() || stats.mtimeMs >= begin) continue;
    assertNoSymlinkInBlobPath(path, blobRoot);
    rmSync(path);
  }
}

export interface UnusedBlob {
  path: string;
  bytes: number;
}

/** The texts that no log in these folders names, and that nobody has stored since. Throws when a log cannot be read. */
export async function findUnusedBlobs(
  blobRoot: string,
  logFolders: readonly string[],
  since: number,
): Promise<UnusedBlob[]> {
  const unused = new Map<string, UnusedBlob>();
  for await (const path of filesIn(blobRoot, 3, undefined, () => true)) {
    const hash = `sha256:${basename(path)}`;
    const stats = isBlobHash(hash) ? await lstat(path).catch(() => undefined) : undefined;
    if (stats && stats.ctimeMs < since) unused.set(hash, { path, bytes: stats.size });
  }
  for (const folder of logFolders) {
    for await (const path of filesIn(folder, Infinity)) {
      if (unused.size === 0) return [];
      for (const hash of await blobHashesIn(path)) unused.delete(hash);
    }
  }
  return [...unused.values()];
}

const isLog = (name: string) => name.includes(".json");

async function* filesIn(
  folder: string,
  depth: number,
  wanted = (_: string) => true,
  isFile = isLog,
): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  });
  for (const entry of entries.filter(({ name }) => wanted(name))) {
    if (entry.isFile() && isFile(entry.name)) yield join(folder, entry.name);
    else if (entry.isDirectory() && depth > 1) yield* filesIn(join(folder, entry.name), depth - 1, undefined, isFile);
  }
}
