/** A skin package in memory: the same for a ZIP, a folder and what an agent has made. */
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { decodeEntryName, NAME_IS_UTF8 } from "@riziro/storage/archives";
import { isLeftByDesktop } from "@riziro/storage/files";
import { messageOf } from "@riziro/shared";

/** Files by their path in the package, with "/" between names. */
export type PackageFiles = ReadonlyMap<string, Uint8Array>;

/** A package that cannot be installed, with the sentence that the person reads. */
export class SkinRefusal extends Error {}

const MB = 1024 * 1024;
export const LIMITS = { zip: 20 * MB, package: 5 * MB, css: 512 * 1024, picture: 4 * MB, preview: 2 * MB };
const MOST_FOLDER_LEVELS = 12;
const TOO_LARGE = "皮肤包超过 5 MB 限制";

/** The folder that holds the package: "", or the only one there is. */
function rootAmong(topNames: ReadonlySet<string>): string {
  const [only, ...others] = topNames;
  if (topNames.has("manifest.json")) return "";
  if (only !== undefined && others.length === 0) return only;
  throw new SkinRefusal("皮肤包根目录必须包含 manifest.json，或仅包含一层皮肤目录");
}

export async function readPackageFolder(folder: string): Promise<PackageFiles> {
  const names = (await readdir(folder)).filter((name) => !isLeftByDesktop(name));
  const root = join(folder, rootAmong(new Set(names)));
  const files = new Map<string, Uint8Array>();
  let bytes = 0;

  async function read(prefix: string, level: number): Promise<void> {
    for (const name of await readdir(join(root, prefix))) {
      if (isLeftByDesktop(name)) continue;
      const path = prefix + name;
      const entry = await lstat(join(root, path));
      if (entry.isSymbolicLink()) throw new SkinRefusal("皮肤包不允许包含符号链接");
      if (entry.isDirectory() && level < MOST_FOLDER_LEVELS) await read(`${path}/`, level + 1);
      if (!entry.isFile()) continue;
      bytes += entry.size;
      if (bytes > LIMITS.package) throw new SkinRefusal(TOO_LARGE);
      files.set(path, await readFile(join(root, path)));
    }
  }
  await read("", 0);
  return files;
}

export async function readPackageZip(path: string): Promise<PackageFiles> {
  if (!/\.zip$/i.test(path)) throw new SkinRefusal("仅支持 ZIP 文件");
  const file = await lstat(path).catch(() => undefined);
  if (!file?.isFile()) throw new SkinRefusal("无法读取 ZIP 文件");
  if (file.size > LIMITS.zip) throw new SkinRefusal("ZIP 文件超过 20 MB 限制");
  const unpacked = await unpack(await readFile(path));

  const root = rootAmong(new Set([...unpacked.keys()].map((name) => name.split("/")[0]!)));
  if (!root) return unpacked;
  return new Map([...unpacked].map(([name, bytes]) => [name.slice(root.length + 1), bytes]));
}

/** What an archive says of its sizes may be a lie, so the bytes are counted as they come out. */
async function unpack(archive: Buffer): Promise<PackageFiles> {
  const { Unzip, UnzipInflate, UnzipPassThrough } = await import("fflate");
  const listed = [...listedIn(archive)];
  if (listed.some(({ kind }) => !PLAIN_KINDS.has(kind))) throw new SkinRefusal("皮肤包不允许包含符号链接");
  // Where an archive does not say how a name is written, the reader takes each byte for a letter.
  const names = new Map(
    listed.map(({ name, flags }) => [
      name.toString(flags & NAME_IS_UTF8 ? "utf8" : "latin1"),
      decodeEntryName(name, flags),
    ]),
  );
  const files = new Map<string, Uint8Array>();
  let bytes = 0;
  const reader = new Unzip((entry) => {
    const name = (names.get(entry.name) ?? entry.name).replaceAll("\\", "/");
    if (/^\/|^[a-z]:|\0/i.test(name) || name.split("/").includes("..")) throw new SkinRefusal("ZIP 包含非法路径");
    if (name.endsWith("/") || name.split("/").some(isLeftByDesktop)) return;
    const pieces: Uint8Array[] = [];
    entry.ondata = (error, piece, isLast) => {
      if (error) throw error;
      bytes += piece.length;
      if (bytes > LIMITS.zip) throw new SkinRefusal("ZIP 解压后超过 20 MB 限制");
      pieces.push(piece);
      if (isLast) files.set(name.replace(/^(\.\/)+/, ""), Buffer.concat(pieces));
    };
    entry.start();
  });
  reader.register(UnzipInflate);
  reader.register(UnzipPassThrough);
  try {
    // A little at a time: a few bytes can unfold to a thousand times as many.
    const step = 4096;
    for (let start = 0; start < archive.length; start += step) {
      reader.push(archive.subarray(start, start + step), start + step >= archive.length);
    }
  } catch (error) {
    if (error instanceof SkinRefusal) throw error;
    throw new SkinRefusal(`ZIP 导入失败：${messageOf(error)}`);
  }
  if (files.size === 0) throw new SkinRefusal("ZIP 导入失败：文件已损坏或是空的");
  return files;
}

/** What an entry was on the disk of a Unix system: other systems do not say it, and else it is a file or a folder. */
const PLAIN_KINDS = new Set([0, 0o10, 0o04]);

/** What the list at the end of an archive tells of its entries. */
function* listedIn(archive: Buffer): Generator<{ kind: number; flags: number; name: Buffer }> {
  const [ENTRY, HEADER_BYTES, END_BYTES] = [0x02014b50, 46, 22];
  const end = archive.lastIndexOf("PK\x05\x06", Math.max(0, archive.length - END_BYTES), "latin1");
  if (end < 0 || end + END_BYTES > archive.length) return;
  let entry = archive.readUInt32LE(end + 16);
  while (entry + HEADER_BYTES <= end && archive.readUInt32LE(entry) === ENTRY) {
    const [nameBytes = 0, ...others] = [28, 30, 32].map((field) => archive.readUInt16LE(entry + field));
    const content = entry + HEADER_BYTES;
    yield {
      kind: archive.readUInt32LE(entry + 38) >>> 28,
      flags: archive.readUInt16LE(entry + 8),
      name: archive.subarray(content, content + nameBytes),
    };
    entry = content + nameBytes + others.reduce((sum, length) => sum + length);
  }
}

export function assertPackageSize(files: PackageFiles): void {
  const bytes = [...files.values()].reduce((sum, { length }) => sum + length, 0);
  if (bytes > LIMITS.package) throw new SkinRefusal(TOO_LARGE);
}
