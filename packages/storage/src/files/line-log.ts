/**
 * A file of lines that only grows at its end, such as the messages of a session. The first look notes where its lines
 * begin; after that a page costs what it shows, whatever lies before it and however the log grows.
 */
import { constants } from "node:buffer";
import {
  appendFileSync,
  closeSync,
  existsSync,
  fstatSync,
  openSync,
  readSync,
  truncateSync,
  writeFileSync,
  type Stats,
} from "node:fs";
import { open, type FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import { setImmediate } from "node:timers/promises";
import { createKeyedQueue } from "../work";
import { assertHere } from "./away";
import { atomicWriteBeside, atomicWriteFile, ensureFolder, flushFolder } from "./durable-write";
import { errorCode } from "./error-code";
import { openKeptLineIndex } from "./kept-line-index";
import { linesIn, readLineBatches, type FileLine } from "./line-batches";
import { createLineIndex, type LineIndex } from "./line-index";
import { readBytes, readBytesAtOnce } from "./read-bytes";

export interface LineLog {
  /**
   * Adds lines in one write; on a failure none of them stays. A last line that was cut off earlier is ended first, so
   * that it takes no other with it.
   */
  append(lines: readonly string[]): void;
  /** Resolves when what was appended until now survives a power cut too. */
  flush(): Promise<void>;
  /** The last `count` lines, or the last ones before the line with the index `before`. */
  readPage(count: number, before?: number): Promise<LinePage>;
  /** All lines, oldest first, in batches; other work goes on between two. */
  readAll(): AsyncGenerator<string[]>;
  /** Puts other lines in the place of all there are. What is appended meanwhile follows them. */
  replace(lines: readonly string[] | AsyncIterable<string>): Promise<void>;
}

interface LinePage {
  lines: string[];
  /** Index of the first of them. */
  startIndex: number;
  /** Number of lines in the file. Blank lines never count. */
  total: number;
}

/** New lines are written in pieces of this size. */
const PIECE_LENGTH = 1024 * 1024;
const SMALL_BYTES = 256 * 1024;

/** With `indexPath`, what the first look found out is kept there for later processes. */
export function createLineLog(path: string, indexPath?: string): LineLog {
  const kept = indexPath === undefined ? undefined : openKeptLineIndex(indexPath);
  const queue = createKeyedQueue();
  let index = createLineIndex();
  /** Which file the index is about. */
  let identity = "";
  /** The file of our last append, and how long it was then. It ended with a whole line. */
  let last = { identity: "", size: -1 };
  /** Resolves when the folder has that file's name on the disk. */
  let named: Promise<void> | undefined;
  /** What was appended since somebody asked for other lines; one list for each who waits. */
  const appendedMeanwhile = new Set<string[]>();

  function append(lines: readonly string[]): void {
    if (lines.length === 0) return;
    assertHere(path);
    const file = openForAppending(path);
    try {
      const stats = fstatSync(file);
      const current = identityOf(stats);
      if (current !== last.identity) named = undefined;
      const isAsLeft = current === last.identity && stats.size === last.size;
      const isOpen = !isAsLeft && endsOpen(file, stats.size);
      const text = `${isOpen ? "\n" : ""}${lines.join("\n")}\n`;
      const bytes = Buffer.from(text);
      try {
        writeFileSync(file, bytes);
      } catch (error) {
        truncateSync(path, stats.size); // by its name: Windows cuts no file that was opened for appending
        throw error;
      }
      last = { identity: current, size: stats.size + bytes.length };
      if (current === identity && stats.size === index.size) index.learn(bytes);
      for (const texts of appendedMeanwhile) texts.push(text);
    } finally {
      closeSync(file);
    }
  }

  async function flush(): Promise<void> {
    const file = await openIfThere(path, "r+");
    if (!file) return;
    await file.datasync().finally(() => file.close());
    named ??= flushFolder(dirname(path)).catch((error: unknown) => {
      named = undefined;
      throw error;
    });
    await named;
  }

  /** The index, knowing all of the open file. */
  async function indexOf(file: FileHandle): Promise<LineIndex> {
    const found = identityOf(await file.stat());
    if (found === identity && (await index.catchUp(file))) return index;
    let begun = await kept?.load(found);
    if (!begun || !(await begun.catchUp(file))) await (begun = createLineIndex()).catchUp(file);
    identity = found;
    return (index = begun);
  }

  function pageIn(known: LineIndex, count: number, before: number) {
    const total = known.count;
    const end = Math.min(before, total);
    const startIndex = Math.max(0, end - count);
    return { total, startIndex, from: known.startOf(startIndex), to: known.startOf(end) };
  }

  /**
   * At once, when all of the log is known, as after an append of ours, and little is wanted. Each turn reads the last lines
   * several times, and each way to a thread and back takes ten times as long.
   */
  function readKnownPage(count: number, before: number): LinePage | undefined {
    let file: number | undefined;
    try {
      file = openSync(path, "r");
      const stats = fstatSync(file);
      const { size, tail } = index.state();
      const isKnown = identityOf(stats) === identity && stats.size === size;
      if (!isKnown || !tail.equals(readBytesAtOnce(file, size - tail.length, size))) return undefined;
      const { total, startIndex, from, to } = pageIn(index, count, before);
      if (to - from > SMALL_BYTES) return undefined;
      void kept?.keep(identity, index);
      return { lines: linesIn(readBytesAtOnce(file, from, to), from).map(decodeLine), startIndex, total };
    } catch {
      // The longer way says why.
      return undefined;
    } finally {
      if (file !== undefined) closeSync(file);
    }
  }

  async function readPage(count: number, before = Infinity): Promise<LinePage> {
    const page = readKnownPage(count, before);
    if (page) return page;
    const file = await openIfThere(path, "r");
    if (!file) return { lines: [], startIndex: 0, total: 0 };
    try {
      const known = await queue.run("index", async () => {
        const current = await indexOf(file);
        await kept?.keep(identity, current);
        return current;
      });
      const { total, startIndex, from, to } = pageIn(known, count, before);
      if (to - from > constants.MAX_STRING_LENGTH) throw new Error(`记录里有一行过长，无法读取: ${path}`);
      const bytes = await readBytes(file, from, to);
      return { lines: linesIn(bytes, from).map(decodeLine), startIndex, total };
    } finally {
      await file.close();
    }
  }

  async function* readAll(): AsyncGenerator<string[]> {
    for (const batch of readLineBatches(path)) {
      yield batch.map(decodeLine);
      await setImmediate();
    }
  }

  async function replace(lines: readonly string[] | AsyncIterable<string>): Promise<void> {
    const appended: string[] = [];
    appendedMeanwhile.add(appended);
    const carryOver = (temporary: string) => appendFileSync(temporary, appended.join(""));
    // The log's folder may be moved away while this waits, and must not be made anew.
    const write = existsSync(path) ? atomicWriteBeside : atomicWriteFile;
    try {
      await queue.run("replace", () => write(path, endedLines(lines), 0o600, carryOver));
    } finally {
      appendedMeanwhile.delete(appended);
    }
  }

  return { append, flush, readPage, readAll, replace };
}

function decodeLine({ bytes }: FileLine): string {
  const text = bytes.toString("utf8");
  return text.endsWith("\r") ? text.slice(0, -1) : text;
}

async function* endedLines(lines: readonly string[] | AsyncIterable<string>): AsyncGenerator<string> {
  let piece = "";
  for await (const line of lines) {
    piece += `${line}\n`;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = "";
  }
  yield piece;
}

function openForAppending(path: string): number {
  try {
    return openSync(path, "a+", 0o600);
  } catch (error) {
    if (errorCode(error) !== "ENOENT") throw error;
    ensureFolder(dirname(path));
    return openSync(path, "a+", 0o600);
  }
}

function endsOpen(file: number, size: number): boolean {
  const last = Buffer.from("\n");
  if (size > 0) readSync(file, last, 0, 1, size - 1);
  return last.toString() !== "\n";
}

function identityOf({ ino, birthtimeMs }: Stats): string {
  return `${ino}-${birthtimeMs}`;
}

async function openIfThere(path: string, flags: "r" | "r+"): Promise<FileHandle | undefined> {
  try {
    return await open(path, flags);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
