/** Small files are read and compressed whole, many in one go: here, or in threads that leave the host alone. */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { extname } from "node:path";
import { crc32, deflateRawSync } from "node:zlib";
import { onDisk } from "../files/disk-names";
import { canRun, isChanged, READ_ONLY } from "./source-file";
import { localHeader, type EntryRecord } from "./zip-records";

export interface ArchivedFile {
  path: string;
  name: string;
  /** A log that only grows: what stands in it now, to its last whole line, is whole. */
  isLog?: boolean;
}

export interface PackedFile {
  /** Its place is counted from the beginning of the batch. */
  record: Omit<EntryRecord, "name">;
  isProgram: boolean;
}

export interface PackedBatch {
  /** What stands in the archive: headers and contents. */
  bytes: Uint8Array;
  /** Undefined for each file that needs more care: a large one, one that changes or cannot be read. */
  files: (PackedFile | undefined)[];
}

const MOST_BYTES = 32 * 1024;

/** Files of these kinds are compressed already. */
const stored = new Set(
  (
    ".png .jpg .jpeg .gif .webp .avif .heic .mp3 .mp4 .m4a .mov .mkv .webm .ogg .opus .pdf .zip .gz .tgz .bz2 .xz .7z " +
    ".rar .woff .woff2 .ttf .otf .eot .pptx .docx .xlsx .sqlite .db"
  ).split(" "),
);
export const isStored = (name: string): boolean => stored.has(extname(name).toLowerCase());

export function packSmallFiles(files: readonly ArchivedFile[]): PackedBatch {
  const pieces: Uint8Array[] = [];
  let offset = 0;
  const packed = files.map((file): PackedFile | undefined => {
    const content = readSmall(file);
    if (!content) return undefined;
    const { bytes, modifiedAt, isProgram } = content;
    const body = isStored(file.name) ? bytes : deflateRawSync(bytes, optionsFor(bytes.length));
    const record = {
      isDeflated: body !== bytes,
      modifiedAt,
      isStreamed: false,
      isLarge: false,
      checksum: crc32(bytes),
      packedBytes: body.length,
      bytes: bytes.length,
      offset,
    };
    const header = localHeader({ ...record, name: Buffer.from(file.name) });
    pieces.push(header, body);
    offset += header.length + body.length;
    return { record, isProgram };
  });
  return { bytes: Buffer.concat(pieces), files: packed };
}

/** A window that is larger than the content costs its memory, for each file anew. */
const optionsFor = (length: number) => ({
  level: 6,
  windowBits: Math.min(15, Math.max(10, Math.ceil(Math.log2(length + 1)))),
  chunkSize: Math.max(1024, length + 64),
});

/** What stands behind the last line of a log is still being written, unless it can be read already. */
export function wholeLines(log: Buffer): Buffer {
  const end = log.lastIndexOf(10) + 1;
  return isRecord(log.subarray(end)) ? log : log.subarray(0, end);
}

export function isRecord(line: Uint8Array): boolean {
  try {
    return typeof JSON.parse(Buffer.from(line).toString()) === "object";
  } catch {
    return false;
  }
}

function readSmall({ path, isLog }: ArchivedFile) {
  try {
    const file = openSync(onDisk(path), READ_ONLY);
    try {
      const before = fstatSync(file, { bigint: true });
      const size = Number(before.size);
      if (!before.isFile() || size > MOST_BYTES) return undefined;
      const bytes = Buffer.allocUnsafe(size);
      const isWhole =
        readSync(file, bytes, 0, size, 0) === size && (isLog || !isChanged(before, fstatSync(file, { bigint: true })));
      const modifiedAt = new Date(Number(before.mtimeMs));
      return isWhole ? { bytes: isLog ? wholeLines(bytes) : bytes, modifiedAt, isProgram: canRun(before) } : undefined;
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined; // whoever takes care of it says why
  }
}
