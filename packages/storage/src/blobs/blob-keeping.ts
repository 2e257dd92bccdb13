/** Long texts are shared by content, so they are copied when a log travels, and go only when no log names them. */
import { lstatSync, rmSync } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { isBlobHash } from "@riziro/shared/agent-messages";
import { errorCode, filesAt } from "../files";
import { assertNoSymlinkInBlobPath, blobPathForHash, readBlob, writeBlob } from "./blob-store";

const HASH_MARK = Buffer.from("sha256:");
const HASH_LENGTH = 71;
const PIECE_LENGTH = 512 * 1024;
const LOGS_AT_ONCE = 4;
/** File systems note times more coarsely than the clock tells them. */
const CLOCK_GRAIN_MS = 20;

/**
 * All that the file may refer to. It is not parsed: a damaged line keeps its texts too. `room` is for who reads many, since
 * new memory for each costs more than the reading.
 */
export async function blobHashesIn(path: string, room = Buffer.allocUnsafe(PIECE_LENGTH)): Promise<Set<string>> {
  const hashes = new Set<string>();
  const file = await open(path).catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  });
  if (!file) return hashes;
  try {
    for (let held = 0; ;) {
      const { bytesRead } = await file.read(room, held, room.length - held);
      if (bytesRead === 0) return hashes;
      const bytes = room.subarray(0, held + bytesRead);
      for (let at = bytes.indexOf(HASH_MARK); at >= 0; at = bytes.indexOf(HASH_MARK, at + 1)) {
        const hash = bytes.toString("latin1", at, at + HASH_LENGTH);
        if (isBlobHash(hash)) hashes.add(hash);
      }
      // A hash can begin here and end in the next piece.
      held = Math.min(HASH_LENGTH, bytes.length);
      room.copyWithin(0, bytes.length - held, bytes.length);
    }
  } finally {
    await file.close();
  }
}

/** Tells of all that the files may refer to, and reads several at a time. */
export async function readBlobHashes(
  paths: Iterable<string> | AsyncIterable<string>,
  hear: (hash: string, path: string) => void,
): Promise<void> {
  async function* all() {
    yield* paths;
  }
  const left = all();
  async function readNext(): Promise<void> {
    const room = Buffer.allocUnsafe(PIECE_LENGTH);
    // One list for all of them: the first that fails ends it for the others too.
    for await (const path of left) for (const hash of await blobHashesIn(path, room)) hear(hash, path);
  }
  await Promise.all(Array.from({ length: LOGS_AT_ONCE }, readNext));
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
 * Removes the texts that only these owners name. The logs of all others are read for it, once. `logFolders` hold the logs
 * that use the root, each named after its owner or lying in a folder that is; of `deepFolders` every file is read, whatever
 * its name.
 */
export async function removeUnusedBlobs(
  blobRoot: string,
  ownerIds: readonly string[],
  logFolders: readonly string[],
  deepFolders: readonly string[],
): Promise<void> {
  const begin = Date.now() - CLOCK_GRAIN_MS;
  const own = new Set(ownerIds.flatMap((id) => [id, `${id}.jsonl`]));
  const isOwn = (name: string) => own.has(name);
  async function* files(wanted: (name: string) => boolean) {
    for (const folder of logFolders) yield* filesIn(folder, 2, wanted);
    for (const folder of deepFolders) yield* filesIn(folder, Infinity, wanted);
  }

  const unused = new Set<string>();
  await readBlobHashes(files(isOwn), (hash) => unused.add(hash));
  await readBlobHashes(
    asLongAs(
      () => unused.size > 0,
      files((name) => !isOwn(name)),
    ),
    (hash) => unused.delete(hash),
  );
  for (const hash of unused) {
    const path = blobPathForHash(hash, blobRoot);
    const stats = lstatSync(path, { throwIfNoEntry: false });
    // Storing a text renews its time: one that was stored meanwhile belongs to a line that was not seen.
    if (!stats?.isFile() || stats.mtimeMs >= begin) continue;
    assertNoSymlinkInBlobPath(path, blobRoot);
    rmSync(path);
  }
}

interface UnusedBlob {
  path: string;
  bytes: number;
}

/** The texts that nothing in these folders names, and that nobody has stored since. Throws when a log cannot be read. */
export async function findUnusedBlobs(
  blobRoot: string,
  logFolders: readonly string[],
  deepFolders: readonly string[],
  since: number,
): Promise<UnusedBlob[]> {
  const unused = new Map<string, UnusedBlob>();
  for await (const { path, stats } of filesAt(blobRoot)) {
    const hash = `sha256:${basename(path)}`;
    if (isBlobHash(hash) && stats.isFile() && stats.ctimeMs < since) unused.set(hash, { path, bytes: stats.size });
  }
  if (unused.size === 0) return [];
  async function* logs() {
    for (const folder of logFolders) yield* filesIn(folder, 2);
    for (const folder of deepFolders) yield* filesIn(folder, Infinity);
  }
  await readBlobHashes(
    asLongAs(() => unused.size > 0, logs()),
    (hash) => unused.delete(hash),
  );
  return [...unused.values()];
}

async function* asLongAs(isWanted: () => boolean, paths: AsyncIterable<string>): AsyncGenerator<string> {
  for await (const path of paths) {
    if (!isWanted()) return;
    yield path;
  }
}

async function* filesIn(folder: string, depth: number, wanted = (_: string) => true): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  });
  for (const entry of entries.filter(({ name }) => wanted(name))) {
    // A rewind keeps what it has cut off in files that are named by their content.
    const isWanted = depth === Infinity || entry.name.includes(".json");
    if (entry.isFile() && isWanted) yield join(folder, entry.name);
    else if (entry.isDirectory() && depth > 1) yield* filesIn(join(folder, entry.name), depth - 1);
  }
}
