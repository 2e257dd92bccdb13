/** Texts that a person edits in a folder of ours. Every path here is a real one that has been checked. */
import { isUtf8 } from "node:buffer";
import { open, readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/session-store/files";
import type { TextFileContent, TextFileTree } from "@riziro/shared/messages";

/**
 * Applies to reading and writing alike, so what can be saved can also be opened again.
 */
const MAX_BYTES = 10 * 1024 * 1024;
const MAX_DEPTH = 8;
const SNIFFED_BYTES = 8000;

const megabytes = (bytes: number) => (bytes / 1024 / 1024).toFixed(2);

/** Undefined when there is none. */
export async function readTextFile(path: string, relativePath: string): Promise<TextFileContent | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found) return undefined;
  if (!found.isFile()) throw new Error(`目标不是文件: ${relativePath}`);
  // Checked from the file's size before reading, so a huge file is never loaded into memory.
  if (found.size > MAX_BYTES) throw new Error(`文件过大（${megabytes(found.size)} MB），超过 10 MB 限制`);
  const bytes = await readFile(path);
  // Another encoding would be shown garbled, and saved so.
  const isText = !bytes.includes(0) && isUtf8(bytes);
  // Without text there is no content field at all, so a caller has to look at isText first.
  return { relativePath, isText, size: bytes.length, ...(isText && { content: bytes.toString() }) };
}

export async function writeTextFile(path: string, content: string): Promise<void> {
  if (typeof content !== "string") throw new Error("请求的参数无效");
  // Bytes count, not characters: four million Chinese characters of three bytes each make
  // 12,000,000 and are refused.
  const size = Buffer.byteLength(content);
  if (size > MAX_BYTES) throw new Error(`内容过大（${megabytes(size)} MB），超过 10 MB 限制`);
  const before = await stat(path).catch(() => undefined);
  // An existing file keeps its permissions. The mask cuts off the file type bits that stat reports
  // as well, so 0o100600 becomes 0o600.
  await atomicWriteFile(path, content, before ? before.mode & 0o777 : 0o644);
}

/** Folders first, then the file that is `first`, then by name. Hidden entries and links are left out. */
export async function listTextFiles(root: string, first: string, steps: string[] = []): Promise<TextFileTree> {
  const folder = join(root, ...steps);
  // Folders up to eight steps below the root are read. One at the ninth still appears, but with no
  // children, as does a folder that cannot be read.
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
  // Compared by relative path, so a file of the same name in a subfolder gets no preference.
  const rankOf = ({ type, relativePath }: TextFileTree[number]) =>
    type === "directory" ? 0 : relativePath === first ? 1 : 2;
  return tree.sort((one, other) => rankOf(one) - rankOf(other) || one.name.localeCompare(other.name, "zh-CN"));
}

async function sniff(path: string): Promise<{ size: number; isText: boolean }> {
  const file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFFED_BYTES)).finally(() => file.close());
  // The buffer starts out filled with zeros, so the search must stop at bytesRead, or every file
  // shorter than 8000 bytes would pass for binary. This is a quick guess: readTextFile checks the
  // whole file and its encoding, and may still find that it is not text.
  return { size: (await stat(path)).size, isText: !buffer.subarray(0, bytesRead).includes(0) };
}
