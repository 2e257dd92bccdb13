import type { FileHandle } from "node:fs/promises";
import { readBytes } from "./read-bytes";

/**
 * Where the lines of a file begin. It learns the bytes of the file in their order, once each, and keeps none of the
 * texts: a log of 100,000 messages costs it less than a megabyte. Blank lines are no lines.
 */
export interface LineIndex {
  /** How much of the file it knows. */
  readonly size: number;
  /** Counts a last line that is not ended. */
  readonly count: number;
  /** Where a line begins; for `count` it is the end of what is known. */
  startOf(line: number): number;
  /** Takes in the bytes that follow what it knows. */
  learn(bytes: Buffer): void;
  /** Reads what the file has grown by. False when the file is no longer the one that it knows. */
  catchUp(file: FileHandle): Promise<boolean>;
  /** All that it knows, for another one to go on from. */
  state(): LineIndexState;
}

export interface LineIndexState {
  starts: number[];
  size: number;
  tail: Buffer;
  /** The line that goes on behind what is known. */
  openStart: number;
  hasOpenText: boolean;
}

const CHUNK_BYTES = 256 * 1024;
/** So many of the last known bytes are compared to notice a file that was written anew. */
const TAIL_BYTES = 64;
const NEWLINE = 10;
const BLANK = 32;
/** Some editors put it before the first line of what they save. */
const UTF8_MARK = Buffer.from("\uFEFF");

export function createLineIndex(
  from: LineIndexState = { starts: [], size: 0, tail: Buffer.alloc(0), openStart: 0, hasOpenText: false },
): LineIndex {
  const { starts } = from;
  let { size, tail, openStart, hasOpenText } = from;

  function learn(bytes: Buffer): void {
    let begin = 0;
    if (size === 0 && bytes.subarray(0, UTF8_MARK.length).equals(UTF8_MARK)) begin = openStart = UTF8_MARK.length;
    for (let end = bytes.indexOf(NEWLINE); end !== -1; end = bytes.indexOf(NEWLINE, begin)) {
      if (hasOpenText || hasText(bytes.subarray(begin, end))) starts.push(openStart);
      begin = end + 1;
      openStart = size + begin;
      hasOpenText = false;
    }
    hasOpenText ||= hasText(bytes.subarray(begin));
    size += bytes.length;
    const last = Buffer.concat([tail, bytes.subarray(-TAIL_BYTES)]).subarray(-TAIL_BYTES);
    // Small buffers are pieces of one of 8 KB, which each of them would keep alive.
    tail = Buffer.from(Uint8Array.from(last).buffer);
  }

  return {
    get size() {
      return size;
    },
    get count() {
      return starts.length + (hasOpenText ? 1 : 0);
    },
    startOf(line) {
      return starts[line] ?? (line === starts.length && hasOpenText ? openStart : size);
    },
    learn,
    state: () => ({ starts, size, tail, openStart, hasOpenText }),

    async catchUp(file) {
      const known = tail;
      if (!known.equals(await readBytes(file, size - known.length, size))) return false;
      const { size: wanted } = await file.stat();
      while (size < wanted) {
        const bytes = await readBytes(file, size, Math.min(wanted, size + CHUNK_BYTES));
        if (bytes.length === 0) break;
        learn(bytes);
      }
      return true;
    },
  };
}

function hasText(bytes: Buffer): boolean {
  return bytes.some((byte) => byte > BLANK);
}
