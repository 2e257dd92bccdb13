import { closeSync, fstatSync, openSync } from "node:fs";
import { errorCode } from "./error-code";
import { createLineIndex } from "./line-index";
import { readBytesAtOnce } from "./read-bytes";

export interface FileLine {
  /** Where it begins in the file. */
  start: number;
  /** Without its end of line. */
  bytes: Buffer;
}

export const BATCH_BYTES = 512 * 1024;
/** Nobody writes a longer one in earnest, and reading it whole would hold the host for seconds. */
const LONGEST_LINE_BYTES = 256 * BATCH_BYTES;

/**
 * The lines of a file in their order, read at once and not in the background; blank ones are left out. Never more than
 * one batch is held, and who has much to read can pause between two. A file that is missing has no lines.
 */
export function* readLineBatches(path: string, from = 0): Generator<FileLine[]> {
  for (const { bytes, start } of readWholeLines(path, from)) yield linesIn(bytes, start);
}

/** The same batches, not yet taken apart. With `room`, one lies there only until the next is asked for. */
export function* readWholeLines(path: string, from = 0, room?: Buffer): Generator<FileLine> {
  const file = openIfThere(path);
  if (file === undefined) return;
  try {
    const { size } = fstatSync(file);
    let wanted = BATCH_BYTES;
    for (let start = from; start < size;) {
      const bytes = readBytesAtOnce(file, start, Math.min(start + wanted, size), room);
      if (bytes.length === 0) return;
      const isLast = bytes.length < wanted;
      const length = isLast ? bytes.length : bytes.lastIndexOf("\n") + 1;
      if (length === 0 && wanted >= LONGEST_LINE_BYTES) throw new Error(`记录里有一行过长，无法读取: ${path}`);
      // A line that is longer than a batch is read whole.
      wanted = length === 0 ? wanted * 4 : BATCH_BYTES;
      if (length > 0) yield { bytes: bytes.subarray(0, length), start };
      start += length;
    }
  } finally {
    closeSync(file);
  }
}

/** The lines in bytes that begin where a line does; `start` is that place in the file. */
export function linesIn(bytes: Buffer, start: number): FileLine[] {
  const index = createLineIndex();
  index.learn(bytes);
  return Array.from({ length: index.count }, (_, line) => {
    const range = bytes.subarray(index.startOf(line), index.startOf(line + 1));
    const end = range.indexOf("\n");
    return { start: start + index.startOf(line), bytes: end === -1 ? range : range.subarray(0, end) };
  });
}

function openIfThere(path: string): number | undefined {
  try {
    return openSync(path, "r");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
