import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { copyFile, mkdtemp, readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { errorCode, flushAll, flushFolder, realpath, renamePatiently } from "@riziro/storage/files";

export const MOST_DOWNLOAD_BYTES = 4 * 1024 ** 3;

export class TooLargeError extends Error {
  constructor() {
    super("文件超过 4GB，未保存");
  }
}

const PREFIX = ".riziro-download-";
/** No file is under way for so long. */
const LEFT_BEHIND_MS = 3 * 60 * 60_000;

/** What a host that was killed had begun to write there. */
async function removeLeftovers(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!name.startsWith(PREFIX)) continue;
    const path = join(folder, name);
    const { mtimeMs } = await stat(path);
    if (Date.now() - mtimeMs > LEFT_BEHIND_MS) await rm(path, { recursive: true });
  }
}

/** Nothing is seen at the place before the file is whole, and what was cut off leaves nothing behind. */
async function replaceWith(path: string, write: (temporary: string) => Promise<void>): Promise<void> {
  const folder = await realpath(dirname(path));
  await removeLeftovers(folder).catch(() => {}); // somebody else removes them too, or keeps them
  const temporary = await mkdtemp(join(folder, PREFIX));
  try {
    const file = join(temporary, randomUUID());
    await write(file);
    await flushAll(file);
    renamePatiently(file, join(folder, basename(path)));
    await flushFolder(folder);
  } finally {
    await rm(temporary, { recursive: true, force: true }).catch(() => {});
  }
}

export function saveStream(
  path: string,
  body: AsyncIterable<Uint8Array>,
  signal: AbortSignal,
  received: (bytes: number) => void,
): Promise<void> {
  async function* limited() {
    let size = 0;
    for await (const piece of body) {
      size += piece.length;
      if (size > MOST_DOWNLOAD_BYTES) throw new TooLargeError();
      received(size);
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
      // The file has just been written, and a virus scanner looks at it.
      renamePatiently(source, file);
    } catch (error) {
      if (errorCode(error) !== "EXDEV") throw error;
      await copyFile(source, file);
    }
  });
}
