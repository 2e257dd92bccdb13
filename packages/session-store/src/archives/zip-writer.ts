/**
 * Writes a ZIP archive from beginning to end, without going back, so that it can pass through a cipher. A file that
 * cannot be read costs only itself.
 */
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import { open, type FileHandle } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";
import { promisify } from "node:util";
import { createDeflateRaw, crc32, deflateRaw, deflateRawSync } from "node:zlib";
import { createPace } from "../work";
import type { ArchiveFile } from "./archive-file";
import { readExactly } from "./seal";
import {
  dataDescriptor,
  directoryHeader,
  endRecords,
  localHeader,
  MOST_IN_32_BITS,
  type EntryRecord,
} from "./zip-records";

/** Their content is compressed already. */
const stored = new Set(
  (
    ".png .jpg .jpeg .gif .webp .avif .heic .mp3 .mp4 .m4a .mov .mkv .webm .ogg .opus .pdf .zip .gz .tgz .bz2 .xz .7z " +
    ".rar .woff .woff2 .ttf .otf .eot .pptx .docx .xlsx .sqlite .db"
  ).split(" "),
);
const LEVEL = { level: 6 };
/** Smaller files are read and compressed whole, some of them ahead. */
const SMALL_BYTES = 1024 * 1024;
const PIECE_BYTES = 256 * 1024;
const FILES_AHEAD = 8;
/** Up to here a file is read and compressed sooner than another thread could be asked to. */
const TINY_BYTES = 32 * 1024;
const TRIES = 3;
const deflated = promisify<Buffer, typeof LEVEL, Buffer>(deflateRaw);

export interface ArchivedFile {
  path: string;
  name: string;
  /** A log that only grows: what stands in it now, to its last whole line, is whole. */
  isLog?: boolean;
}

/** This file could not be read. The archive can go on. */
export class ArchiveSourceError extends Error {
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
}

interface Whole {
  content: Buffer;
  packed: Buffer;
  modifiedAt: Date;
  isProgram?: boolean;
}

export function createZipWriter(output: ArchiveFile, { signal, onBytes }: ZipWriterOptions = {}): ZipWriter {
  const entries: EntryRecord[] = [];
  const programs: string[] = [];
  let offset = 0;
  let taken = 0;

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

  async function addStreamed({ path, name, isLog }: ArchivedFile, size: number): Promise<void> {
    const file = await fromSource(() => openSource(path));
    try {
      const before = await fromSource(() => file.stat({ bigint: true }));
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
      const end = isLog ? await fromSource(() => endOfLastLine(file, size)) : size;
      async function* content() {
        while (entry.bytes < end) {
          signal?.throwIfAborted();
          const length = Math.min(PIECE_BYTES, end - entry.bytes);
          const piece = await fromSource(() => readExactly(file, entry.bytes, length));
          if (!piece) throw new ArchiveSourceError(CHANGING);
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
      if (!isLog && isChanged(before, after)) throw new ArchiveSourceError(CHANGING);
      await put(dataDescriptor(entry));
      entries.push(entry);
      if (canRun(before)) programs.push(name);
    } finally {
      await file.close().catch(() => {});
    }
  }

  const pace = createPace();
  async function prepare(file: ArchivedFile): Promise<Whole | { size: number }> {
    await pace();
    signal?.throwIfAborted();
    return fromSource(async () => packTiny(file) ?? readWhole(file));
  }

  return {
    get entryCount() {
      return entries.length;
    },
    programs,
    async addFiles(files, failed) {
      const ahead: { file: ArchivedFile; prepared: Promise<Whole | { size: number }> }[] = [];
      async function writeNext(): Promise<void> {
        const { file, prepared } = ahead.shift()!;
        try {
          const found = await prepared;
          if ("content" in found) await addWhole(file.name, found);
          else await addStreamed(file, found.size);
        } catch (error) {
          signal?.throwIfAborted();
          if (!(error instanceof ArchiveSourceError)) throw error;
          failed(file, error);
        }
      }
      try {
        for await (const file of files) {
          const prepared = prepare(file);
          prepared.catch(() => {}); // It is heard when its turn has come.
          ahead.push({ file, prepared });
          if (ahead.length >= FILES_AHEAD) await writeNext();
        }
        while (ahead.length > 0) await writeNext();
      } finally {
        await Promise.allSettled(ahead.map(({ prepared }) => prepared));
      }
    },
    async addBytes(given, name) {
      signal?.throwIfAborted();
      const content = Buffer.from(given);
      await addWhole(name, { content, packed: await packedFor(name, content), modifiedAt: new Date() });
    },
    async end() {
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

/** In front of a pipe the host would stand still. */
const READ_ONLY = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);
const openSource = (path: string) => open(path, READ_ONLY);
const CHANGING = "文件在备份时一直在变化";
const isStored = (name: string) => stored.has(extname(name).toLowerCase());
const packedFor = async (name: string, content: Buffer) => (isStored(name) ? content : deflated(content, LEVEL));

const canRun = ({ mode }: { mode: bigint }) => (mode & 0o100n) !== 0n;

interface Version {
  size: bigint;
  mtimeNs: bigint;
}
const isChanged = (before: Version, after: Version) => before.size !== after.size || before.mtimeNs !== after.mtimeNs;

async function fromSource<Value>(read: () => Promise<Value>): Promise<Value> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof ArchiveSourceError) throw error;
    throw new ArchiveSourceError(error instanceof Error ? error.message : String(error), { cause: error });
  }
}

/** Undefined for whatever needs more care. */
function packTiny({ path, name, isLog }: ArchivedFile): Whole | undefined {
  if (isLog) return undefined;
  const file = openSync(path, READ_ONLY);
  try {
    const before = fstatSync(file, { bigint: true });
    const size = Number(before.size);
    if (!before.isFile() || size > TINY_BYTES) return undefined;
    const content = Buffer.allocUnsafe(size);
    if (readSync(file, content, 0, size, 0) < size || isChanged(before, fstatSync(file, { bigint: true })))
      return undefined;
    const packed = isStored(name) ? content : deflateRawSync(content, LEVEL);
    return { content, packed, modifiedAt: new Date(Number(before.mtimeMs)), isProgram: canRun(before) };
  } finally {
    closeSync(file);
  }
}

/** A small file that nobody has changed meanwhile; of a larger one only its size. */
async function readWhole({ path, name, isLog }: ArchivedFile): Promise<Whole | { size: number }> {
  for (let attempt = 1; attempt <= TRIES; attempt += 1) {
    const file = await openSource(path);
    try {
      const before = await file.stat({ bigint: true });
      if (!before.isFile()) throw new ArchiveSourceError(`不是普通文件: ${path}`);
      const size = Number(before.size);
      if (size > SMALL_BYTES) return { size };
      const all = await readExactly(file, 0, size);
      const after = await file.stat({ bigint: true });
      if (!all || (!isLog && isChanged(before, after))) continue;
      const content = isLog ? all.subarray(0, await endOfLastLine(file, size)) : all;
      const packed = await packedFor(name, content);
      return { content, packed, modifiedAt: new Date(Number(before.mtimeMs)), isProgram: canRun(before) };
    } finally {
      await file.close();
    }
  }
  throw new ArchiveSourceError(CHANGING);
}

/** What stands behind it is still being written, unless it can be read already. */
async function endOfLastLine(file: FileHandle, size: number): Promise<number> {
  for (let end = size; end > 0;) {
    const start = Math.max(0, end - PIECE_BYTES);
    const found = (await readExactly(file, start, end - start))?.lastIndexOf(10) ?? -1;
    if (found >= 0) return (await isRecord(file, start + found + 1, size)) ? size : start + found + 1;
    end = start;
  }
  return (await isRecord(file, 0, size)) ? size : 0;
}

async function isRecord(file: FileHandle, start: number, end: number): Promise<boolean> {
  try {
    return typeof JSON.parse(String(await readExactly(file, start, end - start))) === "object";
  } catch {
    return false;
  }
}
