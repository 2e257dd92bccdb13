/** Of a project that is here already, a package changes nothing but what a power cut has emptied. */
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { onDisk, putInPlace, readFolderSync, resolveWithoutLinks } from "@riziro/storage/files";
import type { MergeOptions } from "./merge-files";

/** Answers how many files have got their content back. */
export async function refillEmptied(
  source: string,
  target: string,
  options: Pick<MergeOptions, "root" | "assertGoingOn">,
): Promise<number> {
  options.assertGoingOn();
  const [packed, here] = await Promise.all([source, target].map((path) => lstat(onDisk(path)).catch(() => undefined)));
  if (packed?.isDirectory() && here?.isDirectory()) {
    let count = 0;
    for (const { name } of readFolderSync(source))
      count += await refillEmptied(join(source, name), join(target, name), options);
    return count;
  }
  if (!packed?.isFile() || packed.size === 0 || !here?.isFile() || here.size > 0) return 0;
  return (await putInPlace(source, resolveWithoutLinks(options.root, target), { supersedes: true })) ? 1 : 0;
}
