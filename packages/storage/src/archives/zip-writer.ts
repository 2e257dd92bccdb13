/**
 * Writes a ZIP archive from beginning to end, without going back, so that it can pass through a cipher. A file that
 * cannot be read costs only itself.
 */
import { open, type FileHandle } from "node:fs/promises";
import { Readable } from "node:stream";
import { promisify } from "node:util";
import { createDeflateRaw, crc32, deflateRaw } from "node:zlib";
import { messageOf } from "@riziro/shared";
import { onDisk } from "../files/disk-names";
import { createPace } from "../work";
import type { ArchiveFile } from "./archive-file";
import type { PackingThreads } from "./packing-threads";
import { readExactly } from "./seal";
import {
  isRecord,
  isStored,
  packSmallFiles,
  wholeLines,
  type ArchivedFile,
  type PackedBatch,
  type PackedFile,
} from "./small-files";
import { canRun, isChanged, READ_ONLY } from "./source-file";
import {
  dataDescriptor,
  directoryHeader,
  endRecords,
  LOCAL_HEADER_BYTES,
  localHeader,
  MOST_IN_32_BITS,
  type EntryRecord,
} from "./zip-records";

const LEVEL = { level: 6 };
/** Smaller files are read and compressed whole, some of them ahead. */
const SMALL_BYTES = 1024 * 1024;
const PIECE_BYTES = 256 * 1024;
const FILES_AHEAD = 8;
/** So many are read and compressed in one go. */
const BATCH = 64;
/**
 * Bounds what waits in memory: with `BATCH` at 64, at most 4 × 64 = 256 files are packed or under
 * way before the oldest batch has to be written.
 */
const BATCHES_AHEAD = 4;
const TRIES = 3;
const deflated = promisify<Buffer, typeof LEVEL, Buffer>(deflateRaw);

/** This file could not be read. The archive can go on. */
class ArchiveSourceError extends Error {
  override name = "ArchiveSourceError";
}

export interface ZipWriter {
  readonly entryCount: number;
  /** The names of the files that can be run. The archive itself does not tell. */
  readonly programs: readonly string[];
  /** In the order in which they come. Those that cannot be read are told and left out. */
  addFiles(files: Iterable<ArchivedFile> | AsyncIterable<ArchivedFile>, failed: FileFailure): Promise<void>;
  addBytes(content: Buffer | string, name: string): Promise<void>;
  /** Writes the directory, and resolves with the length of the archive. */
  end(): Promise<number>;
}

type FileFailure = (file: ArchivedFile, error: ArchiveSourceError) => void;

interface ZipWriterOptions {
  signal?: AbortSignal;
  /** Hears how much of the sources has been taken in. */
  onBytes?(bytes: number): void;
  /** Who reads and compresses small files, in place of this thread. */
  threads?: Pick<PackingThreads, "pack"> | undefined;
}

/**
 * `packed` must be the very same buffer as `content` when nothing was compressed: `addWhole` tells
 * the method by comparing the two objects, not their bytes.
 */
interface Whole {
  content: Buffer;
  packed: Buffer;
  modifiedAt: Date;
  isProgram?: boolean;
}

/**
 * Entries are written one after another, and each takes its place from the shared `offset`. So
 * calls of `addFiles` and `addBytes` must not overlap, and `end` comes last.
 */
export function createZipWriter(output: ArchiveFile, { signal, onBytes, threads }: ZipWriterOptions = {}): ZipWriter {
  const entries: EntryRecord[] = [];
  const programs: string[] = [];
  let offset = 0;
  let taken = 0;

  // Every byte of the archive passes here, so `offset` keeps up with what is handed to the output,
  // and an abort is noticed before each write.
  async function put(bytes: Buffer): Promise<void> {
    signal?.throwIfAborted();
    offset += bytes.length;
    await output.write(bytes);
  }
  function count(bytes: number): void {
    taken += bytes;
    onBytes?.(taken);
  }

  async function addWhole(name: string, { content, packed, modifiedAt, isProgram }: Whole): Promise<void> {
    // Both sizes and the checksum are known beforehand, so no descriptor has to follow.
    // Compressing can lengthen a file, hence `isLarge` looks at the larger of the two sizes.
    const entry: EntryRecord = {
      name: Buffer.from(name),
      isDeflated: packed !== content,
      modifiedAt,
      isStreamed: false,
      isLarge: Math.max(content.length, packed.length) >= MOST_IN_32_BITS,
      checksum: crc32(content),
      packedBytes: packed.length,
      bytes: content.length,
      offset,
    };
    await put(localHeader(entry));
    await put(packed);
    count(content.length);
    entries.push(entry);
    if (isProgram) programs.push(name);
  }

  /** What a failed try has written stays in the archive, and no directory names it. */
  async function addLarge(file: ArchivedFile): Promise<void> {
    // A new try takes a new `offset`, behind the bytes that the last one left. With `TRIES` at 3,
    // the third false answer throws.
    for (let attempt = 1; !(await addStreamed(file)); attempt++) {
      if (attempt === TRIES) throw new ArchiveSourceError(CHANGING);
    }
  }

  /** Answers false when somebody has changed the file meanwhile. */
  async function addStreamed({ path, name, isLog }: ArchivedFile): Promise<boolean> {
    // Only the reading is wrapped in `fromSource`. The calls of `put` are left bare, so a failing
    // output is not mistaken for a bad file and ends the whole run.
    const file = await fromSource(() => openSource(path));
    try {
      const before = await fromSource(() => file.stat({ bigint: true }));
      // Of the file as it is now: its size was looked at some time ago.
      const size = Number(before.size);
      // The header goes out before the content has been read, so checksum and sizes begin at zero,
      // grow in this same object while pieces pass, and follow in the data descriptor.
      const entry: EntryRecord = {
        name: Buffer.from(name),
        isDeflated: !isStored(name),
        modifiedAt: new Date(Number(before.mtimeMs)),
        isStreamed: true,
        isLarge: size >= MOST_IN_32_BITS,
        checksum: 0,
        packedBytes: 0,
        bytes: 0,
        offset,
      };
      await put(localHeader(entry));
      // A log may grow while it is read, so its end is fixed here, behind its last whole line;
      // what is appended later is left out.
      const end = isLog ? await fromSource(() => endOfLastLine(file, size)) : size;
      async function* content() {
        // `entry.bytes` is both the count and the next place to read. An `end` of 600 KiB gives
        // pieces of 256, 256 and 88 KiB. When `readExactly` gives nothing, the generator stops
        // early and the check against `end` below sees it.
        while (entry.bytes < end) {
          signal?.throwIfAborted();
          const length = Math.min(PIECE_BYTES, end - entry.bytes);
          const piece = await fromSource(() => readExactly(file, entry.bytes, length));
          if (!piece) return;
          entry.checksum = crc32(piece, entry.checksum);
          entry.bytes += piece.length;
          count(piece.length);
          yield piece;
        }
      }
      const packed = entry.isDeflated ? Readable.from(content()).compose(createDeflateRaw(LEVEL)) : content();
      for await (const piece of packed as AsyncIterable<Buffer>) {
        entry.packedBytes += piece.length;
        await put(piece);
      }
      const after = await fromSource(() => file.stat({ bigint: true }));
      // A log is expected to change, so only missing bytes are held against it. The negative count
      // takes the progress back, since the next try counts the same bytes again.
      if (entry.bytes < end || (!isLog && isChanged(before, after))) {
        count(-entry.bytes);
        return false;
      }
      await put(dataDescriptor(entry));
      entries.push(entry);
      if (canRun(before)) programs.push(name);
      return true;
    } finally {
      await file.close().catch(() => {});
    }
  }

  const pace = createPace();
  /** On this thread, with turns for everybody else. */
  async function packHere(files: readonly ArchivedFile[]): Promise<PackedBatch> {
    const batches: PackedBatch[] = [];
    for (const file of files) {
      await pace();
      batches.push(packSmallFiles([file]));
    }
    let offset = 0;
    // Each record comes from a batch of one and now needs its place in the joined bytes: batches
    // of 300 and 500 bytes give 0 and 300. A file that was not packed stays as an empty place,
    // because `writeBatch` matches results to files by position.
    const packed = batches.flatMap(({ bytes, files: [found] }) => {
      const record = found && { ...found.record, offset };
      offset += bytes.length;
      return [found && { ...found, record: record! }];
    });
    return { bytes: Buffer.concat(batches.map(({ bytes }) => bytes)), files: packed };
  }

  async function writeBatch(files: readonly ArchivedFile[], batch: PackedBatch, failed: FileFailure): Promise<void> {
    const careful = files.filter((_, place) => !batch.files[place]);
    const ahead = new Map<ArchivedFile, Promise<Whole | undefined>>();
    function prepareNext(): void {
      const file = careful.shift();
      if (!file) return;
      const prepared = fromSource(() => readWhole(file));
      prepared.catch(() => {}); // It is heard when its turn has come.
      ahead.set(file, prepared);
    }
    // Up to eight are begun here, and one more after each that is written. They are begun in the
    // order of `files`, so the promise is there when `addCareful` needs it.
    for (let count = 0; count < FILES_AHEAD; count++) prepareNext();
    try {
      for (const [place, file] of files.entries()) {
        const packed = batch.files[place];
        if (packed) await addPacked(file.name, packed, batch.bytes);
        else await addCareful(file, ahead.get(file)!, failed);
        if (!packed) prepareNext();
      }
    } finally {
      // After an error, readings that have begun may still hold open files, so they are waited for
      // before the error goes on.
      await Promise.allSettled(ahead.values());
    }
  }

  async function addPacked(name: string, { record, isProgram }: PackedFile, bytes: Uint8Array): Promise<void> {
    // `record.offset` is a place in the batch, `offset` one in the archive. Header, name and data
    // are passed on as they lie: at 300, with a name of 10 bytes and 200 packed bytes, the slice
    // ends at 300 + `LOCAL_HEADER_BYTES` + 210.
    const entry = { ...record, name: Buffer.from(name), offset };
    const end = record.offset + LOCAL_HEADER_BYTES + entry.name.length + record.packedBytes;
    await put(Buffer.from(bytes.buffer, bytes.byteOffset + record.offset, end - record.offset));
    count(record.bytes);
    entries.push(entry);
    if (isProgram) programs.push(name);
  }

  async function addCareful(
    file: ArchivedFile,
    prepared: Promise<Whole | undefined>,
    failed: FileFailure,
  ): Promise<void> {
    try {
      const found = await prepared;
      if (found) await addWhole(file.name, found);
      else await addLarge(file);
    } catch (error) {
      // An abort goes first: a file that fails after it is not reported as unreadable.
      signal?.throwIfAborted();
      if (!(error instanceof ArchiveSourceError)) throw error;
      failed(file, error);
    }
  }

  return {
    get entryCount() {
      return entries.length;
    },
    programs,
    async addFiles(files, failed) {
      const ahead: { files: ArchivedFile[]; packed: Promise<PackedBatch> }[] = [];
      let next: ArchivedFile[] = [];
      function begin(): void {
        signal?.throwIfAborted();
        const packed = threads ? threads.pack(next) : packHere(next);
        // A batch may fail while earlier ones are still being written. This keeps the rejection
        // from counting as unhandled; `writeNext` awaits the same promise and still throws.
        packed.catch(() => {});
        ahead.push({ files: next, packed });
        next = [];
      }
      async function writeNext(): Promise<void> {
        const { files, packed } = ahead.shift()!;
        await writeBatch(files, await packed, failed);
      }
      try {
        for await (const file of files) {
          next.push(file);
          if (next.length < BATCH) continue;
          begin();
          // The oldest batch is written while the others go on packing. Of 300 files, the fourth
          // batch begins at file 256 and the first is written then; the last 44 form a fifth batch
          // after the loop.
          if (ahead.length >= BATCHES_AHEAD) await writeNext();
        }
        if (next.length > 0) begin();
        while (ahead.length > 0) await writeNext();
      } finally {
        await Promise.allSettled(ahead.map(({ packed }) => packed));
      }
    },
    async addBytes(given, name) {
      signal?.throwIfAborted();
      const content = Buffer.from(given);
      await addWhole(name, { content, packed: await packedFor(name, content), modifiedAt: new Date() });
    },
    async end() {
      // The directory begins here, and its length is what `offset` has grown by since. With a
      // start at 10,000 and headers of 240 bytes, `endRecords` gets 240 and 10,000, and the answer
      // also includes the end records.
      const start = offset;
      for (const entry of entries) {
        await pace();
        await put(directoryHeader(entry));
      }
      await put(endRecords(entries.length, offset - start, start));
      return offset;
    },
  };
}

const openSource = (path: string) => open(onDisk(path), READ_ONLY);
const CHANGING = "文件在备份时一直在变化";
const packedFor = async (name: string, content: Buffer) => (isStored(name) ? content : deflated(content, LEVEL));

async function fromSource<Value>(read: () => Promise<Value>): Promise<Value> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof ArchiveSourceError) throw error;
    throw new ArchiveSourceError(messageOf(error), { cause: error });
  }
}

/** A small file that nobody has changed meanwhile; nothing for a larger one. */
async function readWhole({ path, name, isLog }: ArchivedFile): Promise<Whole | undefined> {
  for (let attempt = 1; attempt <= TRIES; attempt += 1) {
    const file = await openSource(path);
    try {
      const before = await file.stat({ bigint: true });
      if (!before.isFile()) throw new ArchiveSourceError(`不是普通文件: ${path}`);
      const size = Number(before.size);
      if (size > SMALL_BYTES) return undefined;
      const all = await readExactly(file, 0, size);
      const after = await file.stat({ bigint: true });
      // Only a change or an incomplete read leads to another try; an error from opening or reading
      // leaves at once. `finally` closes the file before the next try opens it anew.
      if (!all || (!isLog && isChanged(before, after))) continue;
      const content = isLog ? wholeLines(all) : all;
      const packed = await packedFor(name, content);
      return { content, packed, modifiedAt: new Date(Number(before.mtimeMs)), isProgram: canRun(before) };
    } finally {
      await file.close();
    }
  }
  throw new ArchiveSourceError(CHANGING);
}

/** As `wholeLines` has it, for a log that is too long to be held. */
async function endOfLastLine(file: FileHandle, size: number): Promise<number> {
  // With 1000 bytes and the last line break at 899, the last line starts at 900. If those 100
  // bytes are a whole record, the log ends at 1000, else at 900.
  const start = await startOfLastLine(file, size);
  const line = await readExactly(file, start, size - start);
  return line && isRecord(line) ? size : start;
}

async function startOfLastLine(file: FileHandle, size: number): Promise<number> {
  for (let end = size; end > 0;) {
    const start = Math.max(0, end - PIECE_BYTES);
    // Byte 10 is the line break, which in UTF-8 never occurs inside another character. A log of
    // 600 KiB is searched from 344, then 88, then 0 KiB; without any break it is one line,
    // starting at 0.
    const found = (await readExactly(file, start, end - start))?.lastIndexOf(10) ?? -1;
    if (found >= 0) return start + found + 1;
    end = start;
  }
  return 0;
}
