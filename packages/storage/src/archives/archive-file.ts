import { randomUUID } from "node:crypto";
import { open, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renamePatiently } from "../files/disk-names";
import { ensureFolder, flushFolder } from "../files/durable-write";
import { createSeal } from "./seal";

const PIECE_BYTES = 256 * 1024;

/** What the archive is written into. It stands under its name when it is whole, and not before. */
export interface ArchiveFile {
  write(bytes: Buffer): Promise<void>;
  /** Puts it under its name, also over an older one. */
  finish(): Promise<void>;
  /** Leaves nothing behind, and never rejects. */
  drop(): Promise<void>;
}

const temporaryOf = (path: string, processId: number | string = "") => `${path}.tmp-${processId}`;

/** With a pass phrase all of it goes through the cipher, so that nothing lies on the disk in clear. */
export async function openArchiveFile(path: string, passphrase?: string, mode = 0o600): Promise<ArchiveFile> {
  const seal = passphrase === undefined ? undefined : await createSeal(passphrase);
  ensureFolder(dirname(path));
  const temporary = `${temporaryOf(path, process.pid)}-${randomUUID().slice(0, 8)}`;
  const file = await open(temporary, "wx", mode);
  let waiting: Buffer[] = [];
  let waitingBytes = 0;
  if (seal) keep(seal.header);

  function keep(bytes: Buffer): void {
    waiting.push(bytes);
    waitingBytes += bytes.length;
  }
  async function put(): Promise<void> {
    const piece = waiting.length === 1 ? waiting[0]! : Buffer.concat(waiting);
    [waiting, waitingBytes] = [[], 0];
    for (let start = 0; start < piece.length;) {
      start += (await file.write(piece, start, piece.length - start)).bytesWritten;
    }
  }

  return {
    async write(bytes) {
      keep(seal ? seal.update(bytes) : bytes);
      if (waitingBytes >= PIECE_BYTES) await put();
    },
    async finish() {
      if (seal) keep(seal.end());
      await put();
      await file.sync();
      await file.close();
      renamePatiently(temporary, path);
      await flushFolder(dirname(path));
    },
    async drop() {
      await file.close().catch(() => {});
      await rm(temporary, { force: true }).catch(() => {});
    },
  };
}

/** Removes what processes that were killed have left of the archive. */
export async function removeUnfinishedArchives(path: string): Promise<void> {
  const [left, own] = [temporaryOf(basename(path)), temporaryOf(basename(path), process.pid)];
  for (const name of await readdir(dirname(path)).catch((): string[] => [])) {
    if (name.startsWith(left) && !name.startsWith(own)) await rm(join(dirname(path), name), { force: true });
  }
}
