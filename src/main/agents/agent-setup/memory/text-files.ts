/** Texts that a person edits in a folder of ours. Every path here is a real one that has been checked. */
import { megabytes } from "@riziro/shared";
import { isUtf8 } from "node:buffer";
import { existsSync, readFileSync, statSync } from "node:fs";
import { lstat, mkdir, open, readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import {
  atomicWriteFile,
  createFlushedFile,
  flushFolder,
  isWithin,
  PathOutsideError,
  renamePatiently,
  resolveInside,
  resolveWithoutLinks,
} from "@riziro/storage/files";
import type { TextFileContent, TextFileTree } from "@riziro/shared/messages";

const MAX_BYTES = 10 * 1024 * 1024;
const MAX_DEPTH = 8;
const SNIFFED_BYTES = 8000;
const SMALL_BYTES = 2 ** 17;

interface TextPath {
  path: string;
  /** As it is shown, with "/" between its steps. */
  relativePath: string;
}

/**
 * Where a path that a page sent lies below `folder`, which refusals call by `name`. A link may only lead to places in
 * it; `entry` asks for what stands there itself, to move or remove it, and then no link at all may be on the way.
 */
export function resolveTextPath(folder: string, name: string, given: unknown, kind?: "entry"): TextPath {
  if (typeof given !== "string" || !given) throw new Error("相对路径不能为空");
  const slashed = given.replaceAll("\\", "/");
  if (isAbsolute(slashed)) throw new Error("禁止传入绝对路径");
  const path = resolve(folder, slashed);
  if (path === folder || !isWithin(folder, path)) throw new Error(`非法路径：禁止访问 ${name}外`);
  const relativePath = relative(folder, path).replaceAll(sep, "/");
  if (!existsSync(folder)) return { path, relativePath };
  try {
    return { path: (kind ? resolveWithoutLinks : resolveInside)(folder, path), relativePath };
  } catch (error) {
    throw error instanceof PathOutsideError ? new Error(`非法路径：禁止通过软链接访问 ${name}外`) : error;
  }
}

/** Undefined when there is none. Each turn reads some, and for a small one the ways to a thread and back take longest. */
export async function readTextFile(path: string, relativePath: string): Promise<TextFileContent | undefined> {
  const found = statsOf(path);
  if (!found) return undefined;
  if (!found.isFile()) throw new Error(`目标不是文件: ${relativePath}`);
  if (found.size > MAX_BYTES) throw new Error(`文件过大（${megabytes(found.size, 2)} MB），超过 10 MB 限制`);
  const bytes = found.size < SMALL_BYTES ? readFileSync(path) : await readFile(path);
  // Another encoding would be shown garbled, and saved so.
  const isText = !bytes.includes(0) && isUtf8(bytes);
  return { relativePath, isText, size: bytes.length, ...(isText && { content: bytes.toString() }) };
}

function statsOf(path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

export async function writeTextFile(path: string, content: string, relativePath = basename(path)): Promise<void> {
  if (typeof content !== "string") throw new Error("请求的参数无效");
  const size = Buffer.byteLength(content);
  if (size > MAX_BYTES) throw new Error(`内容过大（${megabytes(size, 2)} MB），超过 10 MB 限制`);
  const before = await stat(path).catch(() => undefined);
  if (before?.isDirectory()) throw new Error(`目标是目录，无法写入文件内容: ${relativePath}`);
  await atomicWriteFile(path, content, before ? before.mode & 0o777 : 0o644);
}

export async function createTextEntry({ path, relativePath }: TextPath, type: "directory" | "file"): Promise<void> {
  if (await entryAt(path)) throw new Error(`目标已存在: ${relativePath}`);
  await mkdir(type === "directory" ? path : dirname(path), { recursive: true, mode: 0o700 });
  if (type !== "directory") createFlushedFile(path, "", 0o644);
}

/** A folder goes with all that is in it. */
export async function deleteTextEntry({ path, relativePath }: TextPath): Promise<void> {
  if (!(await entryAt(path))) throw new Error(`目标不存在: ${relativePath}`);
  await rm(path, { recursive: true });
}

export async function renameTextEntry(from: TextPath, to: TextPath): Promise<void> {
  const [source, target] = [await entryAt(from.path), await entryAt(to.path)];
  if (!source) throw new Error(`源不存在: ${from.relativePath}`);
  // On many disks another spelling leads to the same file, and is all that is to change.
  if (target && target.ino !== source.ino) throw new Error(`目标已存在: ${to.relativePath}`);
  if (from.path !== to.path && isWithin(`${from.path}${sep}`, to.path)) throw new Error("不能把文件夹移到它自己里面");
  await mkdir(dirname(to.path), { recursive: true, mode: 0o700 });
  renamePatiently(from.path, to.path);
  await flushFolder(dirname(to.path));
}

const entryAt = (path: string) => lstat(path).catch(() => undefined);

/** Folders first, then the file that is `first`, then by name. Hidden entries and links are left out. */
export async function listTextFiles(root: string, first: string, steps: string[] = []): Promise<TextFileTree> {
  const folder = join(root, ...steps);
  const entries = steps.length > MAX_DEPTH ? [] : await readdir(folder, { withFileTypes: true }).catch(() => []);
  const tree: TextFileTree = [];
  for (const entry of entries.filter(({ name }) => !name.startsWith("."))) {
    const { name } = entry;
    const place = { name, relativePath: [...steps, name].join("/") };
    if (entry.isDirectory()) {
      tree.push({ type: "directory", ...place, children: await listTextFiles(root, first, [...steps, name]) });
    } else if (entry.isFile()) {
      tree.push({
        type: "file",
        ...place,
        ...(await sniff(join(folder, name)).catch(() => ({ size: 0, isText: false }))),
      });
    }
  }
  const rankOf = ({ type, relativePath }: TextFileTree[number]) =>
    type === "directory" ? 0 : relativePath === first ? 1 : 2;
  return tree.sort((one, other) => rankOf(one) - rankOf(other) || one.name.localeCompare(other.name, "zh-CN"));
}

async function sniff(path: string): Promise<{ size: number; isText: boolean }> {
  const file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFFED_BYTES)).finally(() => file.close());
  return { size: (await stat(path)).size, isText: !buffer.subarray(0, bytesRead).includes(0) };
}
