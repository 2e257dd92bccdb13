/**
 * A file of lines that only grows at its end, such as the messages of a session. Pages are read from the end: after
 * the first look, which counts the lines, a page costs what it shows and not what lies before it.
 */
import { closeSync, fstatSync, ftruncateSync, openSync, readSync, writeFileSync } from "node:fs";
import { open, type FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import { createKeyedQueue } from "../work";
import { atomicWriteFile, ensureFolder } from "./durable-write";
import { errorCode } from "./error-code";
import { readLines, type Line } from "./read-lines";

export interface LineLog {
  /**
   * Adds lines in one write; on a failure none of them stays. A last line that was cut off earlier is ended first, so
   * that it takes no other with it.
   */
  append(lines: readonly string[]): void;
  /** The last `count` lines, or the last ones before the line with the index `before`. */
  readPage(count: number, before?: number): Promise<LinePage>;
  /** All lines, oldest first, in batches as they are read. */
  readAll(): AsyncGenerator<string[]>;
  replace(lines: readonly string[]): Promise<void>;
}

export interface LinePage {
  lines: string[];
  /** Index of the first of them. */
  startIndex: number;
  /** Number of lines in the file. Blank lines never count. */
  total: number;
}

/** One line in so many is remembered with its place. */
const MARK_EVERY = 32;

export function createLineLog(path: string): LineLog {
  const queue = createKeyedQueue();
  let index = emptyIndex();

  async function readPage(count: number, before = Infinity): Promise<LinePage> {
    const file = await openToRead(path);
    if (!file) return { lines: [], startIndex: 0, total: 0 };
    try {
      index = await extendIndex(file, index);
      const total = index.count + (index.hasOpenLine ? 1 : 0);
      const end = Math.min(before, total);
      const startIndex = Math.max(0, end - count);
      return { lines: await linesBetween(file, index, startIndex, end), startIndex, total };
    } finally {
      await file.close();
    }
  }

  return {
    append(lines) {
      if (lines.length === 0) return;
      ensureFolder(dirname(path));
      const file = openSync(path, "a+", 0o600);
      try {
        const { size } = fstatSync(file);
        const last = Buffer.from("\n");
        if (size > 0) readSync(file, last, 0, 1, size - 1);
        const text = `${last.toString() === "\n" ? "" : "\n"}${lines.join("\n")}\n`;
        try {
          writeFileSync(file, text);
        } catch (error) {
          ftruncateSync(file, size);
          throw error;
        }
      } finally {
        closeSync(file);
      }
    },

    readPage: (count, before) => queue.run(path, () => readPage(count, before)),

    async *readAll() {
      const file = await openToRead(path);
      if (!file) return;
      try {
        for await (const batch of readLines(file)) yield batch.map(textOf);
      } finally {
        await file.close();
      }
    },

    replace: (lines) => atomicWriteFile(path, lines.map((line) => `${line}\n`).join("")),
  };
}

interface LineIndex {
  /** Which file this is about: a replaced one begins anew. */
  identity: string;
  /** Lines that are ended, and where the next one begins. */
  count: number;
  end: number;
  /** Where the lines 0, 32, 64 … begin. */
  marks: number[];
  hasOpenLine: boolean;
}

const emptyIndex = (identity = ""): LineIndex => ({ identity, count: 0, end: 0, marks: [], hasOpenLine: false });

async function extendIndex(file: FileHandle, known: LineIndex): Promise<LineIndex> {
  const { ino, birthtimeMs } = await file.stat();
  const identity = `${ino}-${birthtimeMs}`;
  const isGrown = known.identity === identity && (known.end === 0 || (await byteAt(file, known.end - 1)) === "\n");
  const index = isGrown ? { ...known, hasOpenLine: false } : emptyIndex(identity);
  for await (const batch of readLines(file, index.end)) {
    for (const { start, bytes, isEnded } of batch) {
      if (index.count % MARK_EVERY === 0 && index.marks.length === index.count / MARK_EVERY) index.marks.push(start);
      if (!isEnded) {
        index.hasOpenLine = true;
        continue;
      }
      index.count++;
      index.end = start + bytes.length + 1;
    }
  }
  return index;
}

async function linesBetween(file: FileHandle, { marks }: LineIndex, start: number, end: number): Promise<string[]> {
  const mark = Math.floor(start / MARK_EVERY);
  const lines: string[] = [];
  if (start >= end) return lines;
  let current = mark * MARK_EVERY;
  for await (const batch of readLines(file, marks[mark])) {
    for (const line of batch) {
      if (current >= end) return lines;
      if (current >= start) lines.push(textOf(line));
      current++;
    }
  }
  return lines;
}

function textOf({ bytes }: Line): string {
  const text = bytes.toString("utf8");
  return text.endsWith("\r") ? text.slice(0, -1) : text;
}

async function byteAt(file: FileHandle, position: number): Promise<string> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(1), 0, 1, position);
  return buffer.toString("latin1", 0, bytesRead);
}

async function openToRead(path: string): Promise<FileHandle | undefined> {
  try {
    return await open(path, "r");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
