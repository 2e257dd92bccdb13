/*
 * Unpacks a plugin's ZIP under the limits that also hold for a package folder. The archive library
 * asks takes about entries, which skips desktop leftovers and adds up names and sizes, and its
 * refusals are put into the words of this program.
 */
import { stat } from "node:fs/promises";
import { ArchiveRefusal, unpackArchive } from "@riziro/storage/archives";
import { anySpelling, isLeftByDesktop } from "@riziro/storage/files";
import { LIMITS } from "./package-folder";

const refusals = {
  name: "ZIP 包含非法路径",
  duplicate: "ZIP 包含重复路径",
  link: "ZIP 包含符号链接",
  content: "ZIP 文件已损坏或不受支持",
} as const;

/** Unpacks a package into an empty folder. All that it says of itself is checked before, and its true sizes meanwhile. */
export async function unpackPackage(path: string, folder: string): Promise<void> {
  if ((await stat(path)).size > LIMITS.zip) throw new Error(`ZIP 文件不能超过 ${LIMITS.zip / 2 ** 20} MB`);
  const files = new Set<string>();
  const folders = new Set<string>();
  let bytes = 0;

  function takes(name: string, size: number): boolean {
    const steps = name.split("/");
    if (steps.some(isLeftByDesktop)) return false;
    // For "a/b/c.txt" the keys are those of "a", "a/b" and the full path. The last is popped as
    // the file, the rest are its folders, and no key may be both.
    const keys = steps.map((_, index) => anySpelling(steps.slice(0, index + 1).join("/")));
    const key = keys.pop()!;
    if (folders.has(key) || keys.some((each) => files.has(each))) throw new Error("ZIP 包含文件与目录路径冲突");
    files.add(key);
    keys.forEach((each) => folders.add(each));
    bytes += size;
    if (size > LIMITS.file) throw new Error("ZIP 中存在超大文件");
    if (files.size > LIMITS.files || bytes > LIMITS.package) throw new Error("ZIP 解压后超过插件包限制");
    return true;
  }

  try {
    const { warnings } = await unpackArchive(path, folder, { takes });
    if (warnings[0]) throw new Error(warnings[0]);
  } catch (error) {
    // Errors thrown here in takes, or by the disk, are no ArchiveRefusal and pass on unchanged.
    throw error instanceof ArchiveRefusal ? new Error(refusals[error.fault], { cause: error }) : error;
  }
}
