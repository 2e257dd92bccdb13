/** The only way in which a rewind itself reads or writes a person's file: never through a link, never over a change. */
import { createHash, randomUUID } from "node:crypto";
import { lstat, mkdir, open, readdir, readFile, rm, rmdir } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { setImmediate as breathe } from "node:timers/promises";
import { errorCode, LINK_MODE, listedPath, makeLink, modeOf, onDisk, readLink } from "@riziro/storage/files";
import { realpath, renamePatiently } from "@riziro/storage/files";
import type { FileVersion } from "@riziro/storage/rewind";
import { RewindError } from "./rewind-error";

export interface FilePlace {
  rootPath: string;
  relativePath: string;
  /** Another spelling of its name is a file of its own. A disk that ignores case would answer for that one too. */
  hasNamesake?: boolean | undefined;
}

interface FileContent {
  content: Buffer;
  mode: number;
}

/** No more than a restore leaves alone: the notes in ".context" go back with their turn, so an undo must reach them. */
const PROTECTED_SEGMENTS = [".riziro", ".git"];
const NO_PLAIN_FILE = "仅支持普通文件和链接";
const HASHED_AT_ONCE = 1 << 20;

export const revisionText = (version: FileVersion) =>
  version.kind === "absent" ? "absent" : `${version.sha256}:${version.mode ?? 0}`;

interface FoundFile {
  path: string;
  /** Absent without a file there. */
  mode?: number;
  /** A folder there, the file that stands in the place of one around it, or one with another spelling of its name. */
  obstacle?: string;
}

/** Throws for every place that may not be read or written. */
export async function checkFile({ rootPath, relativePath, hasNamesake }: FilePlace): Promise<FoundFile> {
  const segments = relativePath.split(/[/\\]/);
  if (isAbsolute(relativePath) || segments.some((segment) => ["", ".", ".."].includes(segment))) {
    throw new RewindError("INVALID_RELATIVE_PATH", "回退路径必须是规范的相对文件路径");
  }
  if (segments.some((segment) => PROTECTED_SEGMENTS.includes(segment.toLowerCase()))) {
    throw new RewindError("PROTECTED_PATH", "回退路径位于受保护目录");
  }
  if (!isAbsolute(rootPath)) throw new RewindError("ROOT_UNAUTHORIZED", "回退根目录未获授权");
  const root = await realpath(rootPath);
  if (!(await lstat(root)).isDirectory()) throw new RewindError("UNSAFE_ROOT", "授权根目录不安全");

  const path = join(root, relativePath);
  for (let parent = dirname(path); parent.length > root.length; parent = dirname(parent)) {
    const found = await look(parent);
    if (found?.isFile()) return { path, obstacle: parent };
    if (found && !found.isDirectory()) throw new RewindError("UNSAFE_PARENT", "路径父级包含链接或非目录");
  }
  const found = await look(path);
  if (!found) return { path };
  const listed = hasNamesake ? listedPath(root, relativePath) : path;
  if (listed !== path) return { path, ...(listed && { obstacle: listed }) };
  if (found.isDirectory()) return { path, obstacle: path };
  if (!found.isFile() && !found.isSymbolicLink()) throw new RewindError("UNSAFE_FILE", NO_PLAIN_FILE);
  return { path, mode: modeOf(found) };
}

/** Undefined when there is no such file. */
export async function inspectFile(place: FilePlace): Promise<FileContent | undefined> {
  const { path, mode } = await checkFile(place);
  if (mode === undefined) return undefined;
  // Of a link, where it leads.
  return { content: mode === LINK_MODE ? readLink(path) : await readFile(onDisk(path)), mode };
}

export async function currentRevision(place: FilePlace): Promise<string> {
  const file = await inspectFile(place);
  if (!file) return "absent";
  const hash = createHash("sha256");
  for (let at = 0; at < file.content.length; at += HASHED_AT_ONCE) {
    hash.update(file.content.subarray(at, at + HASHED_AT_ONCE));
    await breathe();
  }
  return `${hash.digest("hex")}:${file.mode}`;
}

/** All that has to go before a file can be written here. */
export async function filesInTheWay(place: FilePlace): Promise<string[]> {
  const { path, obstacle } = await checkFile(place);
  if (obstacle !== path) return obstacle ? [obstacle] : [];
  const inside = await readdir(path, { recursive: true, withFileTypes: true });
  return inside.flatMap((entry) => (entry.isDirectory() ? [] : join(entry.parentPath, entry.name)));
}

async function removeEmptyTree(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await removeEmptyTree(join(folder, name));
  await rmdir(folder);
}

/** Without `next` the file is removed. Either happens only while it is still of the expected revision. */
export async function swapFile(place: FilePlace, next: FileContent | undefined, expected: string): Promise<void> {
  const { path, obstacle } = await checkFile(place);
  if (!next && obstacle) throw new RewindError("UNSAFE_FILE", NO_PLAIN_FILE);
  const isTaken = obstacle !== undefined && obstacle !== path;
  if (isTaken || (await currentRevision(place)) !== expected)
    throw new RewindError("CAS_MISMATCH", "文件在回退前已变化");
  if (!next) return rm(onDisk(path), { force: true });

  await mkdir(onDisk(dirname(path)), { recursive: true });
  const temporary = join(dirname(path), `.riziro-rewind-${randomUUID()}.tmp`);
  try {
    if (next.mode === LINK_MODE) makeLink(temporary, next.content);
    else await writeNew(temporary, next);
    if ((await currentRevision(place)) !== expected) throw new RewindError("CAS_MISMATCH", "文件在原子替换前已变化");
    if ((await checkFile(place)).obstacle === path) await removeEmptyTree(path);
    renamePatiently(temporary, path);
  } catch (error) {
    await rm(onDisk(temporary), { force: true }).catch(() => {});
    throw error;
  }
}

async function writeNew(path: string, { content, mode }: FileContent): Promise<void> {
  const file = await open(onDisk(path), "wx", 0o600);
  try {
    await file.writeFile(content);
    // The mode of `open` would pass through the umask.
    await file.chmod(mode);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** What a swap that was cut off has left beside the file. */
export async function removeLeftovers(place: FilePlace): Promise<void> {
  const folder = dirname((await checkFile(place)).path);
  const left = (await readdir(onDisk(folder))).filter((name) => /^\.riziro-rewind-[\da-f-]{36}\.tmp$/.test(name));
  for (const name of left) await rm(onDisk(join(folder, name)));
}

function look(path: string) {
  return lstat(onDisk(path)).catch((error: unknown) => {
    if (errorCode(error) !== "ENOENT" && errorCode(error) !== "ENOTDIR") throw error;
    return undefined;
  });
}
