/**
 * Unpacks an archive that anybody may have made. All of its directory is checked before the first file is written. Of a
 * damaged entry stays what can be had: one bit on an old disk must not cost a whole conversation.
 */
import { sizeText } from "@riziro/shared";
import { createReadStream, createWriteStream, mkdirSync, readSync, utimesSync, writeFileSync } from "node:fs";
import { mkdir, open, rm, statfs, utimes, type FileHandle } from "node:fs/promises";
import { dirname, join } from "node:path";
import { PassThrough, Transform, type Readable, type TransformOptions } from "node:stream";
import { pipeline } from "node:stream/promises";
import { crc32, createInflateRaw, inflateRawSync, type ZlibOptions } from "node:zlib";
import type { Entry, RandomAccessReader, ZipFile } from "yauzl";
import { anySpelling, isDiskFull } from "../files";
import { createPace } from "../work";
import { ArchiveRefusal, checkEntryName, createPortableNames, decodeEntryName } from "./entry-names";

/** What the system needs beside the package's own files. */
const SPARE_BYTES = 64 * 1024 * 1024;
const MOST_ENTRIES = 2_000_000;
/** Smaller ones are read, unpacked and written in one go: each wait for another thread costs more than they do. */
const SMALL_BYTES = 256 * 1024;
const inTurn: ZlibOptions & TransformOptions = { readableHighWaterMark: 1 };
const LINK = 0o120000;
const FILE_TYPE = 0o170000;

export interface Unpacked {
  /** With `/`, in the order of the archive. */
  names: string[];
  /** What some of them are called in the archive, for those that `keepsTwins` has renamed. */
  originalNames: ReadonlyMap<string, string>;
  bytes: number;
  /** What could not be unpacked, in words for the person. */
  warnings: string[];
}

interface UnpackOptions {
  signal?: AbortSignal;
  /** Asked for each file before the first is written. It is left out for false; what is thrown ends all of it. */
  takes?(name: string, bytes: number): boolean;
  onBytes?(bytes: number): void;
  /**
   * Some disks cannot tell `Fix` from `fix`, and the second would take the place of the first. It gets another name then;
   * without this such an archive is refused.
   */
  keepsTwins?: boolean;
}

interface FoundEntry {
  name: string;
  /** In the archive. */
  originalName: string;
  entry: Entry;
}

/** Everything that is wrong with the archive as a whole throws, and then the folder holds nothing to be used. */
export async function unpackArchive(path: string, folder: string, options: UnpackOptions = {}): Promise<Unpacked> {
  const { signal, onBytes, takes = () => true, keepsTwins = false } = options;
  const file = await open(path);
  try {
    const archive = await openArchive(path, file);
    const all = await readDirectory(archive, keepsTwins, signal);
    const entries = all.filter(({ name, entry }) => takes(name, entry.uncompressedSize));
    const needed = entries.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0);
    await assertRoom(folder, needed);
    const renamed = entries.filter(({ name, originalName }) => name !== originalName);
    const originalNames = new Map(renamed.map(({ name, originalName }) => [name, originalName]));
    const unpacked: Unpacked = { names: [], originalNames, bytes: 0, warnings: [] };
    const count = (bytes: number) => onBytes?.((unpacked.bytes += bytes));
    const pace = createPace();
    for (const { name, entry } of entries) {
      await pace();
      signal?.throwIfAborted();
      const target = join(folder, name);
      let isWhole: boolean;
      try {
        if (entry.compressionMethod !== 0 && entry.compressionMethod !== 8) {
          throw new Error(`不支持的压缩方式 ${entry.compressionMethod}`);
        }
        if (Math.max(entry.compressedSize, entry.uncompressedSize) > SMALL_BYTES) {
          isWhole = await unpackEntry(archive, entry, target, count, signal);
        } else {
          const { fileDataStart } = await archive.readLocalFileHeaderPromise(entry, { minimal: true });
          isWhole = unpackSmallEntry(file, fileDataStart, entry, target);
          count(entry.uncompressedSize);
        }
        unpacked.names.push(name);
        if (!isWhole) {
          await lookOld(target);
          unpacked.warnings.push(`校验和不匹配，内容可能损坏: ${name}`);
        }
      } catch (error) {
        await rm(target, { force: true }).catch(() => {});
        if (signal?.aborted || isDiskFull(error)) throw error;
        if (await rescueEntry(archive, path, entry, target, signal)) {
          await lookOld(target);
          unpacked.names.push(name);
          unpacked.warnings.push(`内容已损坏，只恢复了能读出的部分: ${name}`);
        } else {
          unpacked.warnings.push(`解压失败，已跳过: ${name} (${(error as Error).message})`);
        }
      }
    }
    return unpacked;
  } finally {
    await file.close();
  }
}

/** Who prefers the newer of two files must not give up a whole one for a damaged one. */
const lookOld = (path: string) => utimes(path, 0, 0);

const invalid = (reason: string, cause?: unknown) =>
  new ArchiveRefusal("content", `无效的迁移文件：${reason}`, { cause });

/** The library's words, in ours. */
const reasons: readonly [RegExp, string][] = [
  [/^end of central directory record/i, "找不到 ZIP 目录结尾"],
  [/zip64 end of central directory/, "zip64 目录结尾损坏"],
  [/central directory file header/, "目录条目签名错误"],
  [/unexpected EOF/, "目录区读取不完整"],
];
const reasonOf = (error: unknown): string =>
  reasons.find(([words]) => words.test((error as Error).message))?.[1] ?? "目录区损坏";

async function openArchive(path: string, file: FileHandle): Promise<ZipFile> {
  const { default: yauzl } = await import("yauzl");
  /** The library reads a directory in many small steps. */
  class Reader extends yauzl.RandomAccessReader {
    override read(...[buffer, offset, length, position, done]: Parameters<RandomAccessReader["read"]>): void {
      let bytes: number;
      try {
        bytes = readSync(file.fd, buffer, offset, length, position);
      } catch (error) {
        return done(error as Error);
      }
      done(bytes < length ? new Error("unexpected EOF") : null);
    }
    override _readStreamForRange(start: number, end: number): Readable {
      return createReadStream(path, { start, end: end - 1 });
    }
  }
  const { size } = await file.stat();
  try {
    return await yauzl.fromRandomAccessReaderPromise(new Reader(), size, { autoClose: false, decodeStrings: false });
  } catch (cause) {
    if (cause instanceof Error && "syscall" in cause) throw cause;
    throw invalid(reasonOf(cause), cause);
  }
}

async function readDirectory(
  archive: ZipFile,
  keepsTwins: boolean,
  signal: AbortSignal | undefined,
): Promise<FoundEntry[]> {
  if (archive.entryCount > MOST_ENTRIES) throw invalid("文件数量异常");
  const found: FoundEntry[] = [];
  const known = new Map<string, string>();
  const portableNameOf = createPortableNames();
  const pace = createPace();
  try {
    for await (const entry of archive.eachEntry()) {
      await pace();
      signal?.throwIfAborted();
      const name = decodeEntryName(entry.fileNameRaw, entry.generalPurposeBitFlag).replaceAll("\\", "/");
      checkEntryName(name);
      if (entry.isEncrypted()) throw new ArchiveRefusal("content", `迁移文件包含加密条目，暂不支持: ${name}`);
      if (((entry.externalFileAttributes >>> 16) & FILE_TYPE) === LINK) {
        throw new ArchiveRefusal("link", `迁移文件包含链接，已拒绝解压: ${name}`);
      }
      if (name.endsWith("/")) continue;
      const twin = known.get(anySpelling(name));
      if (twin !== undefined && (twin === name || !keepsTwins)) {
        throw new ArchiveRefusal("duplicate", `迁移文件包含重复条目，已拒绝解压: ${name}`);
      }
      known.set(anySpelling(name), name);
      found.push({ name: keepsTwins ? portableNameOf(name) : name, originalName: name, entry });
    }
  } catch (error) {
    if (error instanceof ArchiveRefusal || signal?.aborted) throw error;
    throw invalid(reasonOf(error), error);
  }
  assertApart(found);
  return found;
}

/** Many names over the same few bytes unfold to more than any disk holds. */
function assertApart(entries: readonly FoundEntry[]): void {
  let end = 0;
  const byPlace = entries.toSorted(
    (one, other) => one.entry.relativeOffsetOfLocalHeader - other.entry.relativeOffsetOfLocalHeader,
  );
  for (const { name, entry } of byPlace) {
    if (entry.relativeOffsetOfLocalHeader < end)
      throw new ArchiveRefusal("content", `迁移文件的条目互相重叠，已拒绝解压: ${name}`);
    end = entry.relativeOffsetOfLocalHeader + 30 + entry.fileNameLength + entry.compressedSize;
  }
}

async function assertRoom(folder: string, needed: number): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const { bavail, bsize } = await statfs(folder);
  const free = bavail * bsize;
  if (needed + SPARE_BYTES <= free) return;
  throw new Error(`磁盘空间不足：解开这个包需要 ${sizeText(needed + SPARE_BYTES)}，只剩 ${sizeText(free)}`);
}

/** Answers whether its checksum is right. */
function unpackSmallEntry({ fd }: FileHandle, start: number, entry: Entry, target: string): boolean {
  const { compressedSize, uncompressedSize } = entry;
  const packed = Buffer.alloc(compressedSize);
  readSync(fd, packed, 0, compressedSize, start);
  const isStored = entry.compressionMethod === 0;
  // Inflating throws as soon as there is more than the directory has said.
  const content = isStored ? packed : inflateRawSync(packed, { maxOutputLength: uncompressedSize || 1 });
  if (content.length !== uncompressedSize) throw new Error("长度不符");
  mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
  writeFileSync(target, content, { flag: "wx", mode: 0o600 });
  const modifiedAt = entry.getLastModDate({ timezone: "local" });
  utimesSync(target, modifiedAt, modifiedAt);
  return crc32(content) === entry.crc32;
}

async function unpackEntry(
  archive: ZipFile,
  entry: Entry,
  target: string,
  count: (bytes: number) => void,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  let checksum = 0;
  const counter = new Transform({
    transform(piece: Buffer, _, done) {
      checksum = crc32(piece, checksum);
      count(piece.length);
      done(null, piece);
    },
  });
  // The stream ends with an error as soon as there is more than the directory has said.
  const content = await archive.openReadStreamPromise(entry);
  await pipeline(content, counter, createWriteStream(target, { flags: "wx", mode: 0o600 }), { signal });
  const modifiedAt = entry.getLastModDate({ timezone: "local" });
  await utimes(target, modifiedAt, modifiedAt);
  return checksum === entry.crc32;
}

/**
 * Writes what can be read of a damaged entry, and never more than the directory has said. Answers whether there was any.
 * Reading, inflating and writing take turns, since what waits between them is lost where the damage begins.
 */
async function rescueEntry(
  archive: ZipFile,
  path: string,
  entry: Entry,
  target: string,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const inflate = { 0: () => new PassThrough(inTurn), 8: () => createInflateRaw(inTurn) }[entry.compressionMethod];
  if (!inflate) return false;
  let left = entry.uncompressedSize;
  try {
    const { fileDataStart: start } = await archive.readLocalFileHeaderPromise(entry, { minimal: true });
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    const file = await open(target, "wx", 0o600);
    const packed = createReadStream(path, { start, end: start + entry.compressedSize - 1, highWaterMark: 512 });
    const write = async (pieces: AsyncIterable<Buffer>) => {
      for await (const piece of pieces) {
        const part = piece.subarray(0, left);
        await file.write(part);
        if ((left -= part.length) === 0) return;
      }
    };
    await pipeline(packed, inflate(), write, { signal }).finally(() => file.close());
  } catch (error) {
    if (signal?.aborted || isDiskFull(error)) throw error;
  }
  if (left < entry.uncompressedSize) return true;
  await rm(target, { force: true }).catch(() => {});
  return false;
}
