import { readSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";

/** The bytes between two places, or fewer when the file ends before. */
export async function readBytes(file: FileHandle, from: number, to: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(to - from);
  let length = 0;
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, from + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}

/** Reads bytes at once, and not in the background. They lie in `room` when it is large enough. */
export function readBytesAtOnce(file: number, from: number, to: number, room?: Buffer): Buffer {
  const wanted = to - from;
  const bytes = room && room.length >= wanted ? room : Buffer.allocUnsafe(wanted);
  let length = 0;
  while (length < wanted) {
    const count = readSync(file, bytes, length, wanted - length, from + length);
    if (count === 0) break;
    length += count;
  }
  return bytes.subarray(0, length);
}
