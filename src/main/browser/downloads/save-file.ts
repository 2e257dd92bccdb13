/*
 * Puts a download in its place, either from a stream of bytes or from a file already on disk. Both
 * ways fill a file in a temporary folder beside the target and rename it at the end, which also
 * replaces a file of that name.
 */
import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { copyFile, mkdtemp, realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { errorCode } from "@riziro/session-store/files";

export const MOST_DOWNLOAD_BYTES = 4 * 1024 ** 3;

export class TooLargeError extends Error {
  constructor() {
    super("文件超过 4GB，未保存");
  }
}

/** Nothing is seen at the place before the file is whole, and what was cut off leaves nothing behind. */
async function replaceWith(path: string, write: (temporary: string) => Promise<void>): Promise<void> {
  // The folder must exist, or this throws. Working inside it keeps the last rename within one
  // folder tree, where it needs no copying.
  const folder = await realpath(dirname(path));
  const temporary = await mkdtemp(join(folder, ".riziro-download-"));
  try {
    const file = join(temporary, randomUUID());
    await write(file);
    await rename(file, join(folder, basename(path)));
  } finally {
    // Runs after success too, when only the empty folder is left; its own failure must not hide
    // the outcome of the write.
    await rm(temporary, { recursive: true, force: true }).catch(() => {});
  }
}

export function saveStream(path: string, body: AsyncIterable<Uint8Array>, signal: AbortSignal): Promise<void> {
  async function* limited() {
    let size = 0;
    for await (const piece of body) {
      size += piece.length;
      // Checked before the piece is passed on: exactly 4294967296 bytes still pass, one more ends
      // the pipeline.
      if (size > MOST_DOWNLOAD_BYTES) throw new TooLargeError();
      yield piece;
    }
  }
  return replaceWith(path, (file) =>
    pipeline(Readable.from(limited()), createWriteStream(file, { flags: "wx", mode: 0o600 }), { signal }),
  );
}

export function moveFile(source: string, path: string): Promise<void> {
  return replaceWith(path, async (file) => {
    try {
      await rename(source, file);
    } catch (error) {
      // A rename cannot cross file systems, so only then are the bytes copied.
      if (errorCode(error) !== "EXDEV") throw error;
      await copyFile(source, file);
    }
  });
}
