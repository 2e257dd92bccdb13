import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { isLegible } from "@riziro/desktop/text-encoding";

interface FileState {
  mtimeMs: number;
  size: number;
  /** Tells a file that was only touched from one that was changed. Large files have none. */
  hash?: string | undefined;
  /** False for what is no text, or has bytes that no encoding explains: who reads it does not know what stands there. */
  isLegible?: boolean | undefined;
}

type WriteVerdict =
  { ok: true } | { ok: false; kind: "not_legible" | "not_read" | "partial_read" | "changed"; message: string };

/** What one session's agent has seen of files, so that it never writes over something that it does not know. */
export interface FileVersions {
  /** `complete` is false when only a part of the file was read. Parts that follow each other may make the whole. */
  record(path: string, seen: FileState & Seen): void;
  /** Whether the file, as it is now, may be replaced as a whole. One that does not exist always may. */
  check(path: string, current: FileState | undefined): WriteVerdict;
}

interface Seen {
  complete: boolean;
  /** Of a part: its first line, and the one after its last, which is absent at the end of the file. */
  part?: { from: number; next?: number | undefined };
}

const MOST_FILES = 500;
const MOST_HASHED_BYTES = 2 * 1024 * 1024;

export const notLegible = (path: string) =>
  `文件 ${path} 不是文本，或者其中有些字节不属于任何文字编码。读到的不是原文，直接改写会损坏它。请改用只改动相应字节的命令，或先问用户要不要修复。`;

export function createFileVersions(): FileVersions {
  /** The least recently used first. */
  const entries = new Map<string, FileState & { complete: boolean; readUntil: number }>();

  function record(path: string, { complete, part, ...seen }: FileState & Seen): void {
    const known = entries.get(path);
    const before = known && isSame(known, seen) ? known : { complete: false, readUntil: 1 };
    // What was known of the same text is still known after a look at a part of it.
    const follows = part !== undefined && part.from <= before.readUntil;
    const entry = {
      ...seen,
      complete: complete || before.complete || (follows && part.next === undefined),
      readUntil: Math.max(before.readUntil, follows ? (part.next ?? 1) : 1),
    };
    entries.delete(path);
    entries.set(path, entry);
    if (entries.size > MOST_FILES) entries.delete(entries.keys().next().value!);
  }

  function check(path: string, current: FileState | undefined): WriteVerdict {
    if (!current) return { ok: true };
    if (current.isLegible === false) return { ok: false, kind: "not_legible", message: notLegible(path) };
    const seen = entries.get(path);
    if (!seen) {
      const message = `文件 ${path} 尚未在本会话中读取过。整文件写入会覆盖磁盘上的现有内容，请先用 read 工具读取当前内容，确认后再写入。`;
      return { ok: false, kind: "not_read", message };
    }
    if (!seen.complete) {
      const message = `文件 ${path} 只被读取了部分内容（上次读取被截断）。基于片段重写整个文件会丢失未读部分，请完整读取后再写入。`;
      return { ok: false, kind: "partial_read", message };
    }
    if (!isSame(seen, current)) {
      const message = `文件 ${path} 在本会话读取之后已被修改。整文件写入会覆盖这些改动，请重新读取当前内容后再写入。`;
      return { ok: false, kind: "changed", message };
    }
    record(path, seen);
    return { ok: true };
  }

  return { record, check };
}

function isSame(one: FileState, other: FileState): boolean {
  if (one.hash && other.hash) return one.hash === other.hash;
  return Math.floor(one.mtimeMs) === Math.floor(other.mtimeMs) && one.size === other.size;
}

/** Undefined when there is no regular file. */
export async function observeFile(path: string): Promise<FileState | undefined> {
  const stats = await stat(path).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const bytes = stats.size <= MOST_HASHED_BYTES ? await readFile(path).catch(() => undefined) : undefined;
  return {
    mtimeMs: stats.mtimeMs,
    size: stats.size,
    ...(bytes && { hash: createHash("sha256").update(bytes).digest("hex"), isLegible: isLegible(bytes) }),
  };
}
