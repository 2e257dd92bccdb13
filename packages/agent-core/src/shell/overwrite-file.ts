import { constants } from "node:fs";
import { open } from "node:fs/promises";

/**
 * In place, so that the person's file keeps its links, owner and rights. Room for the new text is taken before the old
 * one is touched: a file that was emptied first would be lost on a full disk.
 */
export async function overwriteFile(path: string, content: string | Uint8Array): Promise<void> {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  const file = await open(path, constants.O_WRONLY | constants.O_CREAT);
  async function write(start: number, end: number): Promise<void> {
    for (let at = start; at < end;) at += (await file.write(bytes, at, end - at, at)).bytesWritten;
  }
  try {
    const { size } = await file.stat();
    await write(size, bytes.length).catch(async (error: unknown) => {
      await file.truncate(size);
      throw error;
    });
    await write(0, Math.min(size, bytes.length));
    if (size > bytes.length) await file.truncate(bytes.length);
    await file.datasync();
  } finally {
    await file.close();
  }
}
