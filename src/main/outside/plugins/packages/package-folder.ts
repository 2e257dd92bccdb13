/** A package on the disk: what is in it, and whether it is one. */
import { createHash } from "node:crypto";
import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { anySpelling, fileStamp, isLeftByDesktop } from "@riziro/storage/files";
import type { PluginManifest } from "@riziro/shared/plugins";
import { MANIFEST_FILE, readManifest } from "./manifest";

const MB = 1024 * 1024;
export const LIMITS = { levels: 12, file: 20 * MB, package: 50 * MB, files: 2000, zip: 50 * MB };

/** Small files are read ten times faster without waiting for each. So long nobody else has a turn. */
const SLICE_MS = 8;

export interface PackageContent {
  root: string;
  /** By their paths from the root, with "/". */
  files: ReadonlyMap<string, PackageFile>;
  /** Another one as soon as a single byte of the package is. */
  content: string;
}

export interface PluginPackage extends PackageContent {
  manifest: PluginManifest;
}

interface PackageFile {
  stamp: string;
  digest: string;
}

/** What of the same package was read before, and need not be read again. */
type Known = Pick<PluginPackage, "root" | "files"> | undefined;

export async function readPackage(folder: string, applicationVersion: string, known?: Known): Promise<PluginPackage> {
  const found = await readContent(folder, known);
  const { root, files } = found;
  const manifest = readManifest(await readManifestFile(root), applicationVersion);
  for (const { entry, icon } of manifest.contributes.pages ?? []) {
    if (!files.has(entry)) throw new Error(`页面入口不存在或不安全：${entry}`);
    if (icon !== undefined && !files.has(icon)) throw new Error(`页面图标不存在或不安全：${icon}`);
  }
  return { ...found, manifest };
}

/** Also of a package that this version of the program cannot use. */
export async function readContent(folder: string, known?: Known): Promise<PackageContent> {
  const root = await findRoot(folder);
  const files = await readFiles(root, known?.root === root ? known.files : new Map());
  const content = createHash("sha256");
  for (const path of [...files.keys()].sort()) content.update(`${path}\0${files.get(path)!.digest}\n`);
  return { root, files, content: content.digest("hex") };
}

/** The bytes of a file, if they are still those that were read with the package. */
export async function readPackageFile({ root, files }: PluginPackage, path: string): Promise<Buffer | undefined> {
  const file = files.get(path);
  if (!file) return undefined;
  const bytes = await readFile(join(root, path)).catch(() => undefined);
  return bytes && digestOf(bytes) === file.digest ? bytes : undefined;
}

/** The folder itself, or the only one in it. */
async function findRoot(folder: string): Promise<string> {
  const names = (await readdir(folder)).filter((name) => !isLeftByDesktop(name));
  if (names.includes(MANIFEST_FILE)) return folder;
  const folders: string[] = [];
  for (const name of names) if ((await lstat(join(folder, name))).isDirectory()) folders.push(join(folder, name));
  const [only, ...others] = folders;
  if (only && others.length === 0 && (await readdir(only)).includes(MANIFEST_FILE)) return only;
  throw new Error(`插件包根目录必须包含 ${MANIFEST_FILE}`);
}

async function readManifestFile(root: string): Promise<unknown> {
  const text = (await readFile(join(root, MANIFEST_FILE), "utf8")).replace(/^\ufeff/, "");
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${MANIFEST_FILE} 不是有效 JSON：${(error as Error).message}`, { cause: error });
  }
}

async function readFiles(
  root: string,
  known: ReadonlyMap<string, PackageFile>,
): Promise<ReadonlyMap<string, PackageFile>> {
  const files = new Map<string, PackageFile>();
  let bytes = 0;
  let since = performance.now();

  async function walk(prefix: string, level: number): Promise<void> {
    if (level > LIMITS.levels) throw new Error(`插件目录不能超过 ${LIMITS.levels} 层`);
    const seen = new Set<string>();
    for (const name of readdirSync(join(root, prefix))) {
      if (performance.now() - since > SLICE_MS) {
        await setImmediate();
        since = performance.now();
      }
      if (isLeftByDesktop(name)) continue;
      // Some disks cannot tell them apart.
      const key = anySpelling(name);
      if (seen.has(key)) throw new Error(`插件包含有些系统无法区分的文件名：${prefix}${name}`);
      seen.add(key);
      const path = prefix + name;
      const place = join(root, path);
      const entry = lstatSync(place);
      if (entry.isSymbolicLink()) throw new Error("插件包不允许包含符号链接");
      if (entry.isDirectory()) {
        await walk(`${path}/`, level + 1);
        continue;
      }
      if (!entry.isFile()) throw new Error("插件包只允许普通文件和目录");
      if (entry.size > LIMITS.file) throw new Error(`插件单个文件不能超过 ${LIMITS.file / MB} MB`);
      bytes += entry.size;
      if (bytes > LIMITS.package) throw new Error(`插件包不能超过 ${LIMITS.package / MB} MB`);
      if (files.size === LIMITS.files) throw new Error(`插件包最多包含 ${LIMITS.files} 个文件`);
      const stamp = fileStamp(place) ?? "";
      const before = known.get(path);
      files.set(path, before?.stamp === stamp ? before : { stamp, digest: digestOf(readFileSync(place)) });
    }
  }
  await walk("", 0);
  return files;
}

const digestOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");
