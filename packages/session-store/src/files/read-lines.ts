import type { FileHandle } from "node:fs/promises";

export interface Line {
  /** Where the line begins in the file. */
  start: number;
  bytes: Buffer;
  /** False for a last line that was cut off, or that somebody still writes. */
  isEnded: boolean;
}

const CHUNK_BYTES = 256 * 1024;
const NEWLINE = 10;
const BLANK = 32;

/** The lines of a file from a place where one begins, in batches as they are read. Blank lines are left out. */
export async function* readLines(file: FileHandle, from = 0): AsyncGenerator<Line[]> {
  let position = from;
  let start = from;
  /** What was read of a line that goes on in the next chunk. */
  let pieces: Buffer[] = [];

  for (;;) {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(CHUNK_BYTES), 0, CHUNK_BYTES, position);
    if (bytesRead === 0) break;
    const chunk = buffer.subarray(0, bytesRead);
    const batch: Line[] = [];
    let begin = 0;
    for (let end = chunk.indexOf(NEWLINE); end !== -1; end = chunk.indexOf(NEWLINE, begin)) {
      const rest = chunk.subarray(begin, end);
      const bytes = pieces.length > 0 ? Buffer.concat([...pieces, rest]) : rest;
      if (hasText(bytes)) batch.push({ start, bytes, isEnded: true });
      pieces = [];
      begin = end + 1;
      start = position + begin;
    }
    if (begin < bytesRead) pieces.push(chunk.subarray(begin));
    position += bytesRead;
    if (batch.length > 0) yield batch;
  }
  const bytes = Buffer.concat(pieces);
  if (hasText(bytes)) yield [{ start, bytes, isEnded: false }];
}

function hasText(bytes: Buffer): boolean {
  return bytes.some((byte) => byte > BLANK);
}
