/** Files of the store, and what agents hand in. Agents can write anywhere near, so nothing is taken for what it seems. */
import { constants } from "node:fs";
import { lstat, mkdir, open, readdir } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, errorCode, realpath } from "@riziro/storage/files";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import { refuse } from "../checks/fields";

const PATH_INVALID = "可视化存储目录或符号链接路径无效";
/**
 * Counts files and folders at every depth, which also bounds how long a walk can take.
 */
const MOST_ENTRIES = 20_000;
const { maxResultsPerSession, maxSessionStorageBytes } = VISUALIZATION_LIMITS;

/**
 * Lowercase UUIDs only, anchored at both ends, so a matching name can hold no path separator.
 */
export const VISUALIZATION_ID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/;

/** Goes down step by step. Where one is missing it is made, or the failure is that of the file system. */
export async function openStoreDirectory(root: string, segments: readonly string[], create = false): Promise<string> {
  // `root` must already be a resolved path: each level is compared with its own realpath, so a
  // link further up would fail the first comparison.
  let path = root;
  for (const segment of segments) {
    path = join(path, segment);
    // An existing entry is fine at this point, even a file or a link; the check below decides. As
    // it runs before the next level is made, nothing is created beneath a link.
    if (create) {
      await mkdir(path, { mode: 0o700 }).catch((error: unknown) => {
        if (errorCode(error) !== "EEXIST") throw error;
      });
    }
    if (!(await lstat(path)).isDirectory() || (await realpath(path)) !== path) refuse(PATH_INVALID);
  }
  return path;
}

/**
 * Errors of the file system pass through unchanged, so callers can tell a missing file by ENOENT.
 */
export async function readBoundedTextFile(path: string, mostBytes: number): Promise<string> {
  const named = await lstat(path);
  if (!named.isFile()) refuse("可视化文件必须是普通文件，不能是符号链接");
  // Flags that a platform lacks become 0. O_NONBLOCK keeps the open from hanging should a pipe
  // have taken the file's place since the lstat.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const opened = await file.stat();
    // Same inode on the same device means that what was opened is what was looked at.
    if (!opened.isFile() || opened.ino !== named.ino || opened.dev !== named.dev) {
      refuse("可视化文件读取期间路径已变化");
    }
    // One byte more than allowed: with a limit of 10 and a file of 10, the buffer holds 11, so a
    // file that grows meanwhile shows up as length 11.
    const buffer = Buffer.alloc(Math.min(opened.size, mostBytes) + 1);
    let length = 0;
    // A read may return fewer bytes than asked for; 0 marks the end of the file.
    for (let read = -1; read !== 0 && length < buffer.length; length += read) {
      ({ bytesRead: read } = await file.read(buffer, length));
    }
    if (opened.size > mostBytes || length > mostBytes) refuse(`可视化文件大小超过 ${mostBytes} 字节限制`);
    try {
      // `fatal` throws on invalid bytes instead of replacing them, and `ignoreBOM` keeps a leading
      // mark in the text, so the text encodes back to the same bytes.
      return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(buffer.subarray(0, length));
    } catch {
      return refuse("可视化文件必须是有效 UTF-8");
    }
  } finally {
    await file.close();
  }
}

export async function writeStoreFile(
  path: string,
  text: string,
  { isImmutable = false, beforeCommit }: { isImmutable?: boolean; beforeCommit?: () => void } = {},
): Promise<void> {
  // lstat does not follow links, so a dangling link counts as existing too.
  const exists = await lstat(path).then(
    () => true,
    () => false,
  );
  if (isImmutable && exists) refuse("可视化不可变 revision 已存在");
  await atomicWriteFile(path, text, 0o600, beforeCommit);
}

/** What is there stays whatever the answer is; only nothing more is taken. */
export async function checkVisualizationQuota(root: string, pendingBytes: number, isNew: boolean): Promise<void> {
  let entries = 0;
  let bytes = pendingBytes;
  let results = 0;
  async function walk(folder: string): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (++entries > MOST_ENTRIES) refuse("可视化存储条目超出会话额度");
      if (entry.isSymbolicLink()) refuse("可视化存储不能包含符号链接");
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        // Results are counted by folder name directly beneath the root; deeper folders add only
        // entries and bytes.
        if (folder === root && VISUALIZATION_ID.test(entry.name)) results++;
        await walk(path);
      } else if (entry.isFile()) {
        bytes += (await lstat(path)).size;
      }
      if (bytes > maxSessionStorageBytes) refuse("可视化修订已达到本会话 64 MiB 存储额度；旧结果保持可用");
    }
  }
  await walk(root);
  // In an empty store the loop never runs, so the pending bytes alone are measured here.
  if (bytes > maxSessionStorageBytes) refuse("可视化修订已达到本会话 64 MiB 存储额度；旧结果保持可用");
  // A store at its limit still takes new revisions of what it has.
  if (isNew && results >= maxResultsPerSession) refuse("本会话已达到 128 个可视结果额度；旧结果保持可用");
}
